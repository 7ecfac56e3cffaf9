import { validateContextReference } from "@zundra/protocol/context-references";
import { parseLineQuery, rankPathMatch, splitCategory } from "@zundra/protocol/mentions";
import { isAbsolutePath, isDevicePath, pathBaseName, portableName } from "@zundra/protocol/paths";
import type { ChatAttachment, ContextReference } from "@zundra/protocol/records/attachment";
import type { MountStatus } from "@zundra/protocol/records/device-bridge";
import type { ContextCandidate, FilePreview } from "@zundra/protocol/records/files";
import { portablePathSchema } from "@zundra/protocol/schemas";
import { forUser } from "@zundra/protocol/user-error";
import type { WorkspaceApi } from "../../workspace/store/workspace-api.ts";
import { toBase64 } from "../bytes.ts";
import type { CloudAccount, FacadeContext } from "../facade-context.ts";
import { listFolderOfChat } from "../files/folder-files.ts";
import { mountOfChat } from "../projects/mount-of-chat.ts";
import { sendBrowserFile } from "./send-browser-file.ts";

type Members = Pick<NonNullable<WorkspaceApi["chats"]>, "contextCandidates" | "contextReference">;

const mostItems = 40;
/** What is meant by the words before a colon. */
const kindsOf: Readonly<Record<string, readonly ContextCandidate["kind"][]>> = {
  files: ["file", "folder"],
  folders: ["folder"],
  chat: ["conversation"],
  chats: ["conversation"],
  conversation: ["conversation"],
};

/** Texts that stand for something else in a message: files, folders, other chats, projects. */
export function contextReferences(
  context: FacadeContext,
  readFile: (chatId: string, path: string) => Promise<FilePreview>,
): Members {
  const { host, account } = context;

  /** Files as this computer knows them, where the folder lies here. */
  const findHere = async (folder: string | undefined, query: string) => {
    const find = host.chats?.contextCandidates;
    if (!find || !folder || !isDevicePath(folder)) return undefined;
    const found = await find({ query, cwd: folder }).catch(() => undefined);
    // It also knows the chats that are no part of the account's workspace.
    return found?.items.filter(({ kind }) => kind === "file" || kind === "folder");
  };

  const attachLocal = async (
    { uid }: CloudAccount,
    chatId: string,
    candidate: ContextCandidate,
    { kind }: ContextReference,
    mount: MountStatus | undefined,
  ): Promise<ChatAttachment> => {
    const { pickAttachments, pickContextFolder } = host.workspaceCloud ?? {};
    const { path } = candidate;
    if (!path || !mount || !pickAttachments) {
      throw forUser("Choose the reference on the device hosting this local project.");
    }
    const whole = isAbsolutePath(path) ? path : `${mount.cwd}/${portablePathSchema.parse(path)}`;
    const pick = kind === "folder" ? pickContextFolder : pickAttachments;
    if (!pick) throw forUser("This app version cannot attach local folders.");
    const [attachment] = await pick(uid, chatId, whole);
    if (!attachment) throw forUser("The reference was not authorized.");
    return attachment;
  };

  const textOf = async (
    chatId: string,
    { label, path }: ContextCandidate,
    { kind, startLine, endLine }: ContextReference,
    mount: MountStatus | undefined,
  ): Promise<string> => {
    const isRead = kind === "file" && path;
    const file = isRead ? await readFile(chatId, pathInside(path, mount)) : undefined;
    const content = file?.kind === "text" ? file.content : "";
    const lines = startLine ? content.split("\n").slice(startLine - 1, endLine) : [content];
    const text = lines.join("\n");
    return text.trim() ? text : `Context reference: ${label || kind}`;
  };

  const upload = ({ uid, client }: CloudAccount, chatId: string, label: string, text: string) => {
    const name = portableName(`${pathBaseName(label).replace(/^[. ]+/, "") || "context"}.txt`, "");
    const mimeType = "text/plain";
    const bytes = new TextEncoder().encode(text);
    const send = host.workspaceCloud?.uploadContent;
    if (send && client.isOnline) {
      return send(uid, chatId, { name, mimeType, dataBase64: toBase64(bytes) });
    }
    return sendBrowserFile(client, { chatId, name, mimeType, blob: new Blob([bytes]) });
  };

  return {
    async contextCandidates({ chatId, cwd, query: asked }) {
      const from = account();
      const { category, query: wanted } = splitCategory(asked);
      const { query } = parseLineQuery(wanted);
      const mount = chatId ? await mountOfChat(context, chatId).catch(() => undefined) : undefined;
      const files = (await findHere(mount?.cwd ?? cwd, query)) ?? (await filesOf(chatId));
      const chats = (await from.client.documents.summaries())
        .filter(({ id, archived }) => id !== chatId && !archived)
        .slice(0, mostItems)
        .map(({ id, title, cwd: detail }): ContextCandidate => ({
          id,
          kind: "conversation",
          label: title || "New chat",
          ...(detail && { detail }),
        }));
      from.ensureCurrent();
      const kinds = category === undefined ? undefined : (kindsOf[category] ?? []);
      const found = [...files, ...chats]
        .filter(({ kind }) => !kinds || kinds.includes(kind))
        .map((candidate) => ({ candidate, rank: rankPathMatch(candidate.label, query) }))
        .filter(({ rank }) => Number.isFinite(rank))
        .toSorted((a, b) => a.rank - b.rank);
      const items = found.slice(0, mostItems).map(({ candidate }) => candidate);
      return { items, partial: found.length > mostItems };

      async function filesOf(id: string | undefined): Promise<ContextCandidate[]> {
        const document = id && (await from.client.documents.get(id).catch(() => undefined));
        if (!id || !document || document.chat.scope !== "folder") return [];
        const entries = await listFolderOfChat(context, id);
        return entries.map(({ path, kind }) => ({ id: path, kind, label: path, path }));
      }
    },

    async contextReference(chatId, candidate, given) {
      const from = account();
      const reference = validateContextReference(given);
      const sourceId = reference.sourceId ?? candidate.id;
      const { kind } = reference;
      const { label } = candidate;
      if (["conversation", "project", "device"].includes(kind)) {
        return {
          id: `context-ref:${crypto.randomUUID()}`,
          name: label,
          path: `zundra-context-reference:${kind}/${sourceId}`,
          kind: kind === "project" ? "folder" : "file",
          size: 0,
          reference: { ...reference, sourceId },
        };
      }
      await from.client.outbox.ensureCreated(chatId);
      const { chat } = await from.client.documents.get(chatId);
      const mount = await mountOfChat(context, chatId);
      if (chat.storageMode === "local") {
        const attached = await attachLocal(from, chatId, candidate, reference, mount);
        from.ensureCurrent();
        const own = attached.reference?.sourceId;
        return { ...attached, reference: { ...reference, ...(own && { sourceId: own }) } };
      }
      const text = await textOf(chatId, candidate, reference, mount);
      from.ensureCurrent();
      const attached = await upload(from, chatId, label, text);
      from.ensureCurrent();
      return { ...attached, name: label || attached.name, reference: { ...reference, sourceId } };
    },
  };
}

/** As the cloud knows the file of a folder that is here as well. */
function pathInside(path: string, mount: MountStatus | undefined): string {
  const folder = mount && `${mount.cwd.replace(/[\\/]+$/, "")}/`;
  const plain = path.replaceAll("\\", "/");
  const root = folder?.replaceAll("\\", "/");
  return root && plain.startsWith(root) ? plain.slice(root.length) : path;
}
