import { existsSync, readdirSync, realpathSync, statSync } from "node:fs";
import { basename, join, parse, resolve } from "node:path";
import type { ChatRecord } from "@zundra/protocol/records/chat";
import { secretKindOf } from "@zundra/protocol/secrets";
import { UserError } from "@zundra/protocol/user-error";
import { isWithin } from "../../files/inside.ts";
import { mediaArtifactChatParts } from "../../files/runtime-paths.ts";
import type { ChatStore } from "../chats/chat-store.ts";
import { cleanPath, matchPath, nameOf } from "./path-texts.ts";
import { recordedChanges } from "./recorded-files.ts";

export interface ChatScopeOptions {
  root: string;
  store: Pick<ChatStore, "open" | "get" | "summary" | "directory">;
  /** Where a chat of the cloud works on this computer. */
  mountedFolder?: ((chatId: string) => string | undefined) | undefined;
}

/** Which files belong to a chat. Every path that a page, an agent or a draft names goes through here. */
export class ChatScope {
  readonly #options: ChatScopeOptions;

  constructor(options: ChatScopeOptions) {
    this.#options = options;
  }

  /** The chat, as far as its files need it. Those of the cloud may have some here, too. */
  readonly open = async (chatId: string): Promise<ChatRecord> =>
    this.#ofCloud(chatId) ?? this.#options.store.open(chatId);

  /**
   * The real path of a file of an open chat, or a sentence for the user; `ENOENT` passes as it is. It
   * permits nothing for later: whoever reads looks again. `literal`: the path came from us, and stands for
   * nothing else.
   */
  readonly file = (chatId: string, path: string, literal = false): string => {
    if (typeof path !== "string" || path === "" || path.includes("\0")) {
      throw new UserError("error.invalidPath");
    }
    const chat = this.#ofCloud(chatId) ?? this.#options.store.get(chatId);
    const cleaned = literal ? path : cleanPath(path);
    const candidate = resolve(this.folderOf(chat), cleaned);
    // Accents can be written in two ways, and the name on the disk is one of them.
    const written = [candidate, candidate.normalize("NFC"), candidate.normalize("NFD")];
    const own = literal ? candidate : written.find((name) => existsSync(name));
    const real = realpathSync(own ?? this.#find(chat, cleaned) ?? candidate);
    if (!this.#roots(chat).some((root) => isWithin(root, real))) {
      throw new UserError("error.outsideScope");
    }
    return real;
  };

  /** Nothing for a folder, a secret, and whatever is refused. */
  readonly tryFile = (chatId: string, path: string): string | undefined => {
    try {
      const real = this.file(chatId, path);
      return !secretKindOf(basename(real)) && statSync(real).isFile() ? real : undefined;
    } catch {
      return undefined;
    }
  };

  /** Where a path that is not whole begins. */
  readonly folderOf = (chat: ChatRecord): string => chat.cwd ?? this.#options.root;

  /** The real folders that the chat works with, however much more it may read. */
  folders(chat: ChatRecord): string[] {
    const { root, store } = this.#options;
    const kept = store.summary(chat.id)
      ? [join(store.directory, chat.id), join(root, "artifacts")]
      : [this.#madeFor(chat.id)];
    return existing([
      chat.cwd,
      ...(chat.inheritedAttachmentRoots ?? []),
      ...(chat.additionalDirectories ?? []),
      ...kept,
    ]);
  }

  /** By its folder here, and by what was made for it on the user's AI plan. */
  #ofCloud(chatId: string): ChatRecord | undefined {
    const { store, mountedFolder } = this.#options;
    if (store.summary(chatId)) return undefined;
    const made = this.#madeFor(chatId);
    const cwd = mountedFolder?.(chatId) ?? (existsSync(made) ? made : undefined);
    if (cwd === undefined) return undefined;
    const times = { createdAt: "", updatedAt: "" };
    const chat = { id: chatId, threadId: null, title: "", archived: false, ...times };
    return { ...chat, status: "idle", scope: "folder", cwd, turns: [] };
  }

  /** Below it each turn has a folder. */
  #madeFor(chatId: string): string {
    return join(this.#options.root, ...mediaArtifactChatParts(chatId));
  }

  #roots(chat: ChatRecord): string[] {
    const mayReadAll = chat.scope === "computer" || chat.permission === "full";
    return mayReadAll ? [parse(resolve("/")).root] : this.folders(chat);
  }

  /** Agents name files loosely: the newest that they changed under such a name is meant. */
  #find(chat: ChatRecord, path: string): string | undefined {
    const candidates = [...recordedChanges(chat)]
      .map((change) => change.path)
      .filter((changed) => matchPath(changed, path) !== undefined);
    const name = nameOf(path.replaceAll("\\", "/"));
    const { root, store } = this.#options;
    const made = this.#madeFor(chat.id);
    const folders = store.summary(chat.id)
      ? [this.folderOf(chat), join(root, "artifacts")]
      : foldersIn(made);
    if (name) candidates.push(...folders.map((folder) => join(folder, name)));
    return candidates.find((candidate) => existsSync(candidate));
  }
}

function foldersIn(folder: string): string[] {
  return existsSync(folder) ? readdirSync(folder).map((name) => join(folder, name)) : [];
}

function existing(folders: readonly (string | undefined)[]): string[] {
  return folders.flatMap((folder) => {
    try {
      return folder === undefined ? [] : [realpathSync(folder)];
    } catch {
      return [];
    }
  });
}
