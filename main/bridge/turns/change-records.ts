import { randomUUID } from "node:crypto";
import { relative, resolve, sep } from "node:path";
import type { CheckpointFile, TurnItem, TurnRecord } from "@zundra/protocol/records/turn";
import { isInside } from "../../files/inside.ts";
import { BridgeError } from "../context.ts";
import type { ChangeMade } from "../services.ts";
import { type DeviceChat, newCopy } from "./device-chat.ts";

/** Notes what the cloud is about to do to a file, so that it can be taken back with its turn. */
export async function recordFileChange(
  chat: DeviceChat,
  turnId: string,
  root: string,
  name: string,
): Promise<ChangeMade> {
  const path = resolve(root, name);
  if (!isInside(root, path)) throw new BridgeError("scope");
  const { checkpoints } = chat.workbench;
  if (isAtWork(chat, turnId)) {
    // The turn itself records what has changed when it ends.
    await checkpoints.capturePaths(chat.id, root, [path]);
    return async () => {};
  }
  const before = await checkpoints.files.snapshotFile(path);
  return async () => {
    const after = await checkpoints.files.snapshotFile(path);
    const isSame = before.exists === after.exists && before.hash === after.hash;
    const isKnown = !before.exists || !after.exists || before.hash !== null;
    if (isSame && isKnown) return;
    const change = {
      path,
      relativePath: relative(root, path).split(sep).join("/"),
      kind: !before.exists ? "add" : after.exists ? "update" : "delete",
      beforeHash: before.hash,
      afterHash: after.hash,
      ...(before.mode !== undefined && { beforeMode: before.mode }),
      ...(after.mode !== undefined && { afterMode: after.mode }),
    } as const;
    await addChanges(chat, turnId, root, [change], {
      ...named,
      id: `${workElsewhere}-${path}`,
      changes: [{ path, kind: change.kind }],
    });
  };
}

/** The same for a command, which may change anything in the folder. */
export async function recordCommand(
  chat: DeviceChat,
  turnId: string,
  root: string,
): Promise<ChangeMade> {
  if (isAtWork(chat, turnId)) return async () => {};
  const { checkpoints } = chat.workbench;
  const key = randomUUID();
  await checkpoints.beginTurn(key, root, "folder");
  return async () => {
    const found = await checkpoints.finalizeTurn(key, newTurn(key), root, "folder");
    if (found) await addChanges(chat, turnId, root, found.files, command);
  };
}

/** Whoever takes a turn back asks whose work each file is. Nobody else sees these items. */
const workElsewhere = "work-elsewhere";
const named = { type: "fileChange", status: "completed" };
const command: TurnItem = {
  id: workElsewhere,
  type: "commandExecution",
  status: "completed",
  command: "(files were changed from elsewhere)",
};
export const isShown = ({ id }: TurnItem): boolean => !id.startsWith(workElsewhere);

const isAtWork = ({ turn }: DeviceChat, turnId: string) => turn?.turnId === turnId;

const newTurn = (id: string): TurnRecord => {
  const now = new Date().toISOString();
  return { id, status: "completed", startedAt: now, completedAt: now, agent: "zundra", items: [] };
};

async function addChanges(
  chat: DeviceChat,
  turnId: string,
  root: string,
  changes: readonly CheckpointFile[],
  item: TurnItem,
): Promise<void> {
  const record = await chat.open({ ...newCopy, cwd: root });
  const { binding, workbench } = chat;
  const id = binding.turns.get(turnId) ?? turnId;
  let turn = record.turns.find((one) => one.id === id);
  if (!turn) {
    turn = newTurn(id);
    record.turns.push(turn);
  }
  const files = new Map(turn.checkpoint?.files.map((file) => [file.path, file]));
  for (const change of changes) {
    const joined = joinChanges(files.get(change.path), change);
    if (joined) files.set(change.path, joined);
    else files.delete(change.path);
  }
  const createdAt = turn.checkpoint?.createdAt ?? new Date().toISOString();
  turn.checkpoint = { turnId: id, createdAt, files: [...files.values()] };
  if (turn.items.every(({ id }) => id !== item.id)) turn.items.push(item);
  workbench.store.changed(record, true, false, { turn });
  binding.turns.set(turnId, id);
  chat.saveBinding();
}

/** What two changes of a file come to; nothing when the second took the first back. */
function joinChanges(
  first: CheckpointFile | undefined,
  second: CheckpointFile,
): CheckpointFile | undefined {
  if (!first) return second;
  const { beforeHash, beforeMode } = first;
  const { beforeMode: _between, ...last } = second;
  const wasMissing = first.kind === "add";
  const isMissing = last.kind === "delete";
  const isSame = beforeHash !== null && beforeHash === last.afterHash;
  if (wasMissing ? isMissing : isSame) return undefined;
  const kind = wasMissing ? "add" : last.kind === "add" ? "update" : last.kind;
  return { ...last, kind, beforeHash, ...(beforeMode !== undefined && { beforeMode }) };
}
