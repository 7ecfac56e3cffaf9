import { recordIdSchema } from "@zundra/protocol/schemas";
import { testSettings } from "@zundra/protocol/settings";
import * as z from "zod/mini";
import type { Account } from "../accounts/account.ts";
import { Refusal } from "../transport/refusal.ts";
import { route } from "../transport/route.ts";
import type { Chat } from "./chat.ts";

const id = recordIdSchema;
const place = "/v1/sessions/:chat";
const tool = z.discriminatedUnion("name", [
  z.strictObject({
    name: z.literal("list_files"),
    arguments: z.strictObject({ recursive: z.optional(z.boolean()) }),
  }),
  z.strictObject({
    name: z.literal("search_project"),
    arguments: z.strictObject({ query: z.string(), regex: z.optional(z.boolean()) }),
  }),
]);
const resolution = z.strictObject({
  choice: z.enum(["preview", "conversation", "project", "copy"]),
  branchRevision: id,
  headRevision: id,
});

/** What concerns the folder that a chat works in. */
export const folderRoutes = [
  route(
    `POST ${place}/replica`,
    { body: z.strictObject({ workspaceId: id, deviceId: id }) },
    ({ account, ids, body }) => switchCopy(account, account.chats.get(ids.chat), body),
  ),
  route(
    `GET ${place}/workspace-conflict`,
    {},
    ({ account, ids }) => account.chats.get(ids.chat).conflict,
  ),
  route(
    `POST ${place}/workspace-conflict`,
    { body: resolution },
    ({ account, ids, body: { choice, branchRevision, headRevision } }) => {
      const chat = account.chats.get(ids.chat);
      const { conflict } = chat;
      const isSame =
        conflict?.branchRevision === branchRevision && conflict.headRevision === headRevision;
      if (!isSame) throw new Refusal(409, "revision_conflict");
      if (choice !== "preview") chat.conflict = null;
      return choice === "copy" ? { copyRoot: `conflict-${branchRevision}` } : {};
    },
  ),
  route(
    `POST ${place}/preview`,
    {
      body: z.strictObject({ port: z.int(), path: z.string(), canvasVersion: z.literal(2) }),
    },
    ({ account, ids, body: { port } }) => {
      if (!account.warm.has(ids.chat)) throw new Refusal(410, "session_cold");
      const lease = crypto.randomUUID();
      const secret = Buffer.from(crypto.getRandomValues(new Uint8Array(32))).toString("base64url");
      const url = `${testSettings.cloud.previewSandboxOrigin}/p/${lease}/${port}/#${secret}`;
      return { lease, port, url };
    },
  ),
  route(`POST ${place}/project-tool`, { body: tool }, ({ account, ids, body }) => {
    const { files } = account.chats.get(ids.chat);
    if (body.name === "list_files") return { entries: listFiles(files.keys()), truncated: false };
    const { query, regex } = body.arguments;
    const pattern = new RegExp(regex ? query : escape(query), "i");
    return search(files, pattern);
  }),
];

/** The chat goes on with another copy of its project. */
function switchCopy(
  account: Account,
  chat: Chat,
  place: { workspaceId: string; deviceId: string },
) {
  const project = account.projects.get(chat.summary.projectId ?? "");
  const copies = account.bridges.replicasOf(project);
  const find = (wanted: { workspaceId?: string | undefined; deviceId?: string | undefined }) =>
    copies.find(
      (copy) => copy.workspaceId === wanted.workspaceId && copy.deviceId === wanted.deviceId,
    );
  const next = find(place);
  if (!next) throw new Refusal(409, "replica_selection_required");
  if (!next.online) throw new Refusal(409, "replica_not_available");
  const { workspaceId, targetDeviceId: deviceId } = chat.summary;
  const known = find({ workspaceId, deviceId });
  const isSame = !known || (known.headCommit === next.headCommit && !known.dirtyCount);
  if (!isSame || next.dirtyCount) throw new Refusal(409, "replica_head_mismatch");
  chat.update({ workspaceId: next.workspaceId, targetDeviceId: next.deviceId, cwd: next.cwd });
  return chat;
}

/** All files, and the folders that they lie in. */
function listFiles(paths: Iterable<string>): { path: string; kind: "file" | "folder" }[] {
  const entries = new Map<string, "file" | "folder">();
  for (const path of paths) {
    for (let end = path.indexOf("/"); end > 0; end = path.indexOf("/", end + 1)) {
      entries.set(path.slice(0, end), "folder");
    }
    entries.set(path, "file");
  }
  return [...entries].map(([path, kind]) => ({ path, kind }));
}

const escape = (text: string) => text.replace(/[\\^$.*+?()[\]{}|]/g, "\\$&");

function search(files: ReadonlyMap<string, Buffer>, pattern: RegExp): object {
  const hits = [...files].flatMap(([path, bytes]) =>
    bytes
      .toString()
      .split("\n")
      .map((text, index) => ({ path, line: index + 1, text }))
      .filter(({ text }) => pattern.test(text)),
  );
  return { hits, filesSearched: files.size, truncated: false };
}
