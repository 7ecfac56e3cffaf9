import { existsSync, realpathSync, statSync } from "node:fs";
import { basename, join, parse, resolve } from "node:path";
import { t } from "@zundra/localization/strings";
import type { ChatRecord } from "@zundra/protocol/records/chat";
import { isInside } from "../../files/inside.ts";
import type { ChatStore } from "../chats/chat-store.ts";
import { cleanPath, matchPath, nameOf } from "./path-texts.ts";
import { recordedChanges } from "./recorded-files.ts";
import { isSecretName } from "./secret-names.ts";

export interface ChatScopeOptions {
  root: string;
  store: Pick<ChatStore, "get" | "directory">;
}

/** Which files belong to a chat. Every path that a page, an agent or a draft names goes through here. */
export class ChatScope {
  readonly #options: ChatScopeOptions;

  constructor(options: ChatScopeOptions) {
    this.#options = options;
  }

  /**
   * The real path of a file of an open chat, or a sentence for the user; `ENOENT` passes as it is. It
   * permits nothing for later: whoever reads looks again. `literal`: the path came from us, and stands for
   * nothing else.
   */
  readonly file = (chatId: string, path: string, literal = false): string => {
    if (typeof path !== "string" || path === "" || path.includes("\0")) {
      throw new Error(t("error.invalidPath"));
    }
    const chat = this.#options.store.get(chatId);
    const cleaned = literal ? path : cleanPath(path);
    const candidate = resolve(this.folderOf(chat), cleaned);
    const found = literal || existsSync(candidate) ? candidate : this.#find(chat, cleaned);
    const real = realpathSync(found ?? candidate);
    if (!this.#roots(chat).some((root) => isWithin(root, real))) {
      throw new Error(t("error.outsideScope"));
    }
    return real;
  };

  /** Nothing for a folder, a secret, and whatever is refused. */
  readonly tryFile = (chatId: string, path: string): string | undefined => {
    try {
      const real = this.file(chatId, path);
      return !isSecretName(basename(real)) && statSync(real).isFile() ? real : undefined;
    } catch {
      return undefined;
    }
  };

  /** Where a path that is not whole begins. */
  readonly folderOf = (chat: ChatRecord): string => chat.cwd ?? this.#options.root;

  /** The real folders that the chat works with, however much more it may read. */
  folders(chat: ChatRecord): string[] {
    const { root, store } = this.#options;
    return existing([
      chat.cwd,
      join(store.directory, chat.id),
      ...(chat.inheritedAttachmentRoots ?? []),
      ...(chat.additionalDirectories ?? []),
      join(root, "artifacts"),
    ]);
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
    const artifacts = join(this.#options.root, "artifacts");
    if (name) candidates.push(join(this.folderOf(chat), name), join(artifacts, name));
    return candidates.find((candidate) => existsSync(candidate));
  }
}

export const isWithin = (root: string, path: string) => path === root || isInside(root, path);

function existing(folders: readonly (string | undefined)[]): string[] {
  return folders.flatMap((folder) => {
    try {
      return folder === undefined ? [] : [realpathSync(folder)];
    } catch {
      return [];
    }
  });
}
