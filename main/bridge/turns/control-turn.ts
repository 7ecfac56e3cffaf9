import { emptyRestorePlan, type RestorePlan } from "@zundra/protocol/records/restore-plan";
import { isRecord, textOf } from "@zundra/protocol/values";
import { BridgeError } from "../context.ts";
import type { DeviceChat } from "./device-chat.ts";

/** One order of the cloud, for a turn of its own. */
export interface TurnOrder {
  chatId: string;
  turnId: string;
  action: string;
  payload: Record<string, unknown>;
}

const accepted = { accepted: true };

/** Does with a turn, or with the files that it has changed, what somebody wants who sees it elsewhere. */
export async function controlTurn(chat: DeviceChat, order: TurnOrder): Promise<unknown> {
  const { turnId, action, payload } = order;
  if (chat.turn && chat.turn.turnId !== turnId) throw new BridgeError("scope");
  const { requests, steering } = chat.workbench;
  switch (action) {
    case "tasks":
      return actOnTask(chat, payload);
    case "answer":
      await requests.answer(given(chat, payload.id), payload.answer ?? {});
      return accepted;
    case "read": {
      const { ref, offset, length, version } = payload;
      return chat.proxy.read(given(chat, ref), { offset, length, version });
    }
    case "steer":
      await steering.steerRunning(chat.id, given(chat, payload.text));
      return accepted;
    case "cancel":
      given(chat, "");
      await steering.interrupt(chat.id);
      return accepted;
    case "rollback":
      expectRest(chat);
      return rollBack(chat, order);
    case "checkpoint":
      if (payload.operation !== "truncate") throw new BridgeError("unavailable");
      expectRest(chat);
      await truncate(chat, order);
      return accepted;
    // In which folders a chat may work is said on this computer alone.
    default:
      throw new BridgeError("unavailable");
  }
}

/** What an order for the running turn must name. */
function given({ turn }: DeviceChat, value: unknown): string {
  if (!turn || typeof value !== "string") throw new BridgeError("scope");
  return value;
}

function expectRest({ turn }: DeviceChat): void {
  if (turn) throw new BridgeError("desktop_turn_busy");
}

async function actOnTask({ id, workbench }: DeviceChat, payload: Record<string, unknown>) {
  const { operation, taskId, workerId, action, message } = payload;
  const { tasks } = workbench;
  if (operation === "refresh") return tasks.refresh(id);
  if (operation === "background" && (action === "output" || action === "stop")) {
    return tasks.background(id, textOf(taskId), action);
  }
  if (operation === "worker" && typeof workerId === "string") {
    return tasks.act(id, workerId, textOf(action), textOf(message) || undefined);
  }
  throw new BridgeError("invalid_task_action");
}

const textsIn = (value: unknown): string[] =>
  Array.isArray(value) ? value.filter((entry) => typeof entry === "string") : [];

/** Takes back what this turn and all later ones did to files. Nothing that the user wrote since is lost. */
async function rollBack(chat: DeviceChat, order: TurnOrder): Promise<unknown> {
  const { chatId, turnId, payload } = order;
  const { revertedTurnIds, firstTurnId, mode } = payload;
  const reverted = textsIn(revertedTurnIds);
  const wanted = reverted.length > 0 ? reverted : [textOf(firstTurnId) || turnId];
  const first = wanted.map((id) => chat.binding.turns.get(id)).find(Boolean);
  if (first === undefined) return emptyRestorePlan(chatId, turnId);
  const record = await chat.read();
  const place = { ...record, cwd: record.cwd ?? "" };
  const { checkpoints } = chat.workbench;
  const named = (plan: RestorePlan) => ({ ...plan, chatId, turnId });
  if (mode === "check") return named(await checkpoints.planRestore(place, first));
  const result = await checkpoints.executeRestore({
    chat: place,
    turnId: first,
    mode: mode === "force" ? mode : "smart",
  });
  return { ...result, plan: named(result.plan) };
}

/** Turns that are gone from the chat go here, too. */
async function truncate(chat: DeviceChat, { turnId, payload }: TurnOrder): Promise<void> {
  const { binding, workbench } = chat;
  const gone = textsIn(payload.truncatedTurnIds);
  const wanted = gone.length > 0 ? gone : [turnId];
  const cut = wanted.map((id) => binding.turns.get(id)).find(Boolean);
  if (cut === undefined) return;
  const before = gone.length > 0 || payload.before === true;
  const cutBack = await workbench.actions.fork(chat.id, { turnId: cut, before, inPlace: true });
  const kept = "turns" in cutBack ? cutBack.turns.map(({ id }) => id) : [];
  for (const [id, here] of binding.turns) {
    if (gone.includes(id) || !kept.includes(here)) binding.turns.delete(id);
  }
  // The next turn is told anew what the chat holds by then.
  binding.seen.clear();
  chat.saveBinding();
}

export const payloadOf = (payload: unknown): Record<string, unknown> =>
  isRecord(payload) ? payload : {};
