import { DownloadSource } from "@zundra/protocol/downloads";
import { referencedPath } from "@zundra/protocol/html-bundle/page-assets";
import { rankPathMatch } from "@zundra/protocol/mentions";
import { isAbsolutePath, isDevicePath, isPortablePath, pathBaseName } from "@zundra/protocol/paths";
import { filePreviewSchema, type FilePreview } from "@zundra/protocol/records/files";
import { credentialPath } from "@zundra/protocol/secrets";
import * as z from "zod/mini";
import type { WorkspaceApi } from "../../workspace/store/workspace-api.ts";
import { fromBase64 } from "../bytes.ts";
import { ImageCache } from "../cache/image-cache.ts";
import type { CloudAccount, FacadeContext } from "../facade-context.ts";
import { mountOfChat } from "../projects/mount-of-chat.ts";
import { sessionPath } from "../session/acknowledgement.ts";
import { listFolderOfChat } from "./folder-files.ts";
import { openPreview } from "./open-preview.ts";
import { pathInChat } from "./path-in-chat.ts";
import { readAttachmentImage, readStagedImage } from "./read-attachment-image.ts";
import { StagedFiles } from "./staged-files.ts";
import { readAnswer } from "../read-answer.ts";

type ChatsGroup = NonNullable<WorkspaceApi["chats"]>;
type FileMember = "files" | "image" | "media" | "readFile" | "readHtmlPreviewLink" | "reveal";
type FileMembers = { [Name in FileMember]: NonNullable<ChatsGroup[Name]> };

const mostPaths = 60;
const attachment = /^zundra-attachment:([\da-f-]{36})$/i;

/** A small file comes with the answer. */
const inlineSchema = z.object({
  name: z.string(),
  url: z.string().check(z.regex(/^data:[^,]*;base64,/)),
});

const mediaTypes: Readonly<Record<string, string>> = {
  wav: "audio/wav",
  mp3: "audio/mpeg",
  ogg: "audio/ogg",
  flac: "audio/flac",
  m4a: "audio/mp4",
  mp4: "video/mp4",
  mov: "video/quicktime",
  webm: "video/webm",
};

function mediaTypeOf(path: string): string {
  const name = pathBaseName(path).toLowerCase();
  // Spoken answers of Gemini come in a container for films.
  if (/^gemini-audio-.*\.webm$/.test(name)) return "audio/webm";
  return mediaTypes[name.slice(name.lastIndexOf(".") + 1)] ?? "audio/wav";
}

/** A page may use the network: only files of its own project have a place in it, and no keys. */
const mayBeInPage = (path: string) => isPortablePath(path) && !credentialPath(path);

/** What pages show of the files of a chat: from this computer if its folder is here, or else from the cloud. */
export function filesOfChats(context: FacadeContext): FileMembers {
  const { host, account, onAccount, request } = context;
  const staged = new StagedFiles();
  let images: ImageCache | undefined;
  onAccount(({ uid, client, onEnd }) => {
    const cache = new ImageCache(uid, client.blobHostSuffix);
    images = cache;
    onEnd(() => {
      cache.close();
      staged.disposeAll();
    });
  });

  const isHere = async (chatId: string, path: string) => {
    if (/^https:|^\/tmp\/zundra-cloud-lease-/.test(path)) return false;
    return isAbsolutePath(path) || (await mountOfChat(context, chatId)) !== undefined;
  };
  /** What the main process says of the file, if it can say anything. */
  const askHost = async <Answer>(
    chatId: string,
    path: string,
    ask: (() => Promise<Answer>) | undefined,
  ): Promise<Answer | undefined> => {
    if (!ask || attachment.test(path) || !(await isHere(chatId, path))) return undefined;
    return ask().catch(async (error: unknown) => {
      const { chat } = await account().client.documents.get(chatId);
      // Nobody else has the files of such a chat.
      if (chat.storageMode === "local" && (await mountOfChat(context, chatId))) throw error;
      return undefined;
    });
  };

  const stage = async (
    from: CloudAccount,
    chatId: string,
    asked: string,
    { type, source }: { type?: string; source?: DownloadSource } = {},
  ) => {
    const { client } = from;
    const place = sessionPath(chatId);
    const path = await pathInChat(from, chatId, asked);
    const ask = () => client.request(`${place}/artifacts/download`, "POST", { path, direct: true });
    const found = source ?? (await ask());
    const { data: inline } = inlineSchema.safeParse(found);
    if (inline) {
      const bytes = fromBase64(inline.url.slice(inline.url.indexOf(",") + 1));
      return staged.hold(
        new File([bytes], inline.name, { type: type ?? mediaTypeOf(inline.name) }),
      );
    }
    const stored = readAnswer(DownloadSource, found);
    const download = {
      access: client,
      source: stored,
      findAgain: async () => readAnswer(DownloadSource, await ask()),
      readRange: ({ path: file, version }: { path: string; version: string }, range: object) =>
        client.request(`${place}/device-file-range`, "POST", { path: file, version, ...range }),
    };
    return staged.stage(download, type ?? mediaTypeOf(stored.name));
  };

  /** What was attached while there was no network is only here. */
  const readWaiting = async ({ client }: CloudAccount, chatId: string, path: string) => {
    const [, id] = attachment.exec(path) ?? [];
    const file = id && (await (await client.cache).stagedAttachment(id));
    if (!file || file.chatId !== chatId) return undefined;
    return staged.hold(new File([file.blob], file.name, { type: mediaTypeOf(file.name) }));
  };

  const readHere = (
    chatId: string,
    path: string,
    options?: { literalPath?: boolean; metadataOnly?: boolean } | null,
  ) => {
    const read = host.chats?.readFile;
    return askHost(chatId, path, read && (() => read(chatId, path, options)));
  };
  const readInCloud = async (
    chatId: string,
    asked: string,
    metadataOnly = false,
  ): Promise<FilePreview> => {
    const from = account();
    const path = await pathInChat(from, chatId, asked);
    const answer = await request(`${sessionPath(chatId)}/artifacts/preview`, "POST", {
      path,
      metadataOnly,
    });
    const preview = metadataOnly
      ? readAnswer(filePreviewSchema, answer)
      : await openPreview(
          answer,
          (source, type) => stage(from, chatId, path, { source, type }),
          from.client.signal,
        );
    from.ensureCurrent();
    return preview;
  };

  const readFile: FileMembers["readFile"] = async (chatId, path, options) => {
    const metadataOnly = options?.metadataOnly ?? false;
    const local = await readHere(chatId, path, options);
    if (local) return local;
    const preview = await readInCloud(chatId, path, metadataOnly);
    if (metadataOnly || !/^\.x?html?$/.test(preview.ext)) return preview;
    const { bundleHtmlPreview } = await import("@zundra/protocol/html-bundle");
    return bundleHtmlPreview(preview, async (part) => {
      if (!mayBeInPage(part)) throw new Error("This file stays outside the page.");
      return (await readHere(chatId, part)) ?? readInCloud(chatId, part);
    });
  };

  const readImage = async (from: CloudAccount, chatId: string, path: string): Promise<string> => {
    const { uid, client } = from;
    const [, id] = attachment.exec(path) ?? [];
    const attachmentImage = host.workspaceCloud?.attachmentImage;
    if (attachmentImage && (id || path.startsWith("zundra-local-context:"))) {
      return attachmentImage(uid, chatId, path);
    }
    if (id) return readAttachmentImage(client, chatId, id);
    const read = host.chats?.image;
    const local = /^https:/i.test(path)
      ? // The web is as near from here.
        await read?.(chatId, path).catch(() => undefined)
      : await askHost(chatId, path, read && (() => read(chatId, path)));
    if (local) return local;
    const answer = await request(`${sessionPath(chatId)}/artifacts/image`, "POST", {
      path: await pathInChat(from, chatId, path),
    });
    if (typeof answer === "string" && answer.startsWith("data:image/")) return answer;
    throw new Error("Image preview unavailable");
  };

  return {
    readFile,

    async readHtmlPreviewLink(chatId, sourcePath, link) {
      const read = host.chats?.readHtmlPreviewLink;
      const local = await askHost(
        chatId,
        sourcePath,
        read && (() => read(chatId, sourcePath, link)),
      );
      if (local) return local;
      const [target = "", ...fragment] = link.split("#");
      const path = target ? referencedPath(target, sourcePath) : sourcePath;
      if (path === undefined || (target && !mayBeInPage(path))) {
        throw new Error("This link leads out of the project.");
      }
      const preview = await readFile(chatId, path);
      return { ...preview, fragment: fragment.join("#") };
    },

    async image(chatId, path) {
      const from = account();
      const kept = images;
      const [, id] = attachment.exec(path) ?? [];
      const waiting = id && (await readStagedImage(from.client, chatId, id));
      const known = waiting || (await kept?.get(chatId, path));
      from.ensureCurrent();
      if (known) return known;
      const image = await readImage(from, chatId, path);
      from.ensureCurrent();
      void kept?.put(chatId, path, image);
      return image;
    },

    async media(chatId, path) {
      const from = account();
      const read = host.chats?.media;
      const local = await askHost(chatId, path, read && (() => read(chatId, path)));
      if (local) return local;
      const waiting = await readWaiting(from, chatId, path);
      const { address, dispose } = waiting ?? (await stage(from, chatId, path));
      if (!from.isCurrent()) dispose();
      from.ensureCurrent();
      return address;
    },

    async reveal(chatId, path) {
      const from = account();
      const show = host.chats?.reveal;
      if (await askHost(chatId, path, show && (() => show(chatId, path)))) return true;
      const save = host.workspaceCloud?.exportFile;
      if (save) {
        await save(from.uid, chatId, await pathInChat(from, chatId, path));
        return true;
      }
      const { address, file, dispose } = await stage(from, chatId, path, {
        type: "application/octet-stream",
      });
      try {
        from.ensureCurrent();
        const link = document.createElement("a");
        Object.assign(link, { href: address, download: file.name }).click();
      } catch (error) {
        dispose();
        throw error;
      }
      // The browser has begun to read it by then.
      setTimeout(dispose, 3000);
      return true;
    },

    async files(folder, query) {
      const list = host.chats?.files;
      if (list && isDevicePath(folder)) {
        const found = await list(folder, query).catch(() => undefined);
        if (found) return found;
      }
      const chats = await account().client.documents.summaries();
      const chat = chats.find(
        ({ scope, cwd }) => scope === "folder" && (folder === "" || cwd === folder),
      );
      if (!chat) return [];
      const text = (query ?? "").trim();
      const files = await listFolderOfChat(context, chat.id);
      return files
        .filter(({ kind }) => kind === "file")
        .map(({ path }) => ({ path, score: rankPathMatch(path, text) }))
        .filter(({ score }) => Number.isFinite(score))
        .toSorted((a, b) => a.score - b.score)
        .slice(0, mostPaths)
        .map(({ path }) => path);
    },
  };
}
