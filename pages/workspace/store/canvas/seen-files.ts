import { isRecord } from "@zundra/protocol/values";
import type { CanvasItem } from "../../facts/artifacts/canvas-item.ts";
import { changedFilesOfChat } from "../../facts/changes/file-changes.ts";
import { normalizeWorkspacePath, resolveChatPath } from "../../facts/paths/workspace-paths.ts";
import type { StoredSettings } from "../settings/stored-settings.ts";
import type { OpenChat, WorkspaceSnapshot } from "../snapshot.ts";
import type { SnapshotPatch, WorkspaceState } from "../workspace-state.ts";
import { shownItem } from "./canvas-tabs.ts";

type Versions = Readonly<Record<string, string | null>>;

export interface SeenFilesOptions {
  state: WorkspaceState;
  stored: StoredSettings;
  /** The file that is shown is another than it was. */
  reload: (item: CanvasItem) => void;
}

/** Knows which files of a chat have changed since the user saw them. */
export class SeenFiles {
  readonly #options: SeenFilesOptions;
  /** By chat and folder: the versions that were seen. */
  readonly #seen = new Map<string, Versions>();
  /** Something was seen since the last commit. */
  #hasNews = false;

  constructor(options: SeenFilesOptions) {
    this.#options = options;
    options.state.addRule({
      settle: (next, before) => this.#unseen(next, before),
      act: (now, before) => this.#reloadChanged(now, before),
    });
  }

  /** Which change of a file is the last one; nothing for a file that no agent has changed. */
  versionOf(chatId: string, path: string): string | null | undefined {
    const { chat, selected } = this.#options.state.getSnapshot();
    if (!chat || chat.id !== chatId || selected !== chatId) return undefined;
    return changedFilesOfChat(chat).get(resolveChatPath(path, chat.cwd));
  }

  /** The user has seen this version of the file. */
  see(chatId: string, path: string, version: string | null | undefined): void {
    const { state } = this.#options;
    const { chat } = state.getSnapshot();
    if (!chat || !version || version !== this.versionOf(chatId, path)) return;
    const seen = this.#seenIn(chat);
    const key = resolveChatPath(path, chat.cwd);
    if (seen[key] === version) return;
    this.#save(chat, { ...seen, [key]: version });
    this.#hasNews = true;
    state.commit({});
  }

  forgetAccount(): void {
    this.#seen.clear();
  }

  #unseen(next: WorkspaceSnapshot, before: WorkspaceSnapshot): SnapshotPatch | undefined {
    const { chat, selected, artifactUnseen } = next;
    const isSameView =
      chat === before.chat &&
      selected === before.selected &&
      shownItem(next) === shownItem(before) &&
      !this.#hasNews;
    if (isSameView) return undefined;
    this.#hasNews = false;
    const isOpen = chat !== null && chat.id === selected;
    const versions = isOpen ? changedFilesOfChat(chat) : new Map<string, string | null>();
    const seen = isOpen ? this.#seenIn(chat) : {};
    if (versions.size === 0) {
      return Object.keys(artifactUnseen).length > 0 ? { artifactUnseen: {} } : undefined;
    }
    const item = shownItem(next);
    const isCurrent = item?.filePath && !item.history && !item.error && item.chatId === selected;
    const shown = isCurrent ? resolveChatPath(item.filePath ?? "", chat?.cwd) : undefined;
    const unseen = [...versions].filter(
      ([path, version]) => version !== null && version !== seen[path] && path !== shown,
    );
    const isSame =
      chat?.id === before.chat?.id &&
      unseen.length === Object.keys(artifactUnseen).length &&
      unseen.every(([path]) => artifactUnseen[path]);
    if (isSame) return undefined;
    return { artifactUnseen: Object.fromEntries(unseen.map(([path]) => [path, true as const])) };
  }

  #reloadChanged(now: WorkspaceSnapshot, before: WorkspaceSnapshot): void {
    const item = shownItem(now);
    const { chat, selected } = now;
    if (!chat || chat === before.chat || chat.id !== selected) return;
    if (!item?.filePath || item.chatId !== selected) return;
    if (item.history || item.loading || item.error) return;
    const version = this.versionOf(chat.id, item.filePath);
    if (version === null || version === item.revision) return;
    // Without a version its changes were taken back, or are still on their way.
    if (version || !isArriving(chat)) this.#options.reload(item);
  }

  /** All that is there when a chat is opened for the first time counts as seen. */
  #seenIn(chat: OpenChat): Versions {
    const key = keyOf(chat);
    const known = this.#seen.get(key);
    if (known) return known;
    const stored = this.#options.stored.read(key);
    if (isRecord(stored)) {
      this.#seen.set(key, stored as Versions);
      return stored as Versions;
    }
    if (isArriving(chat)) return Object.fromEntries(changedFilesOfChat(chat));
    return this.#save(chat, Object.fromEntries(changedFilesOfChat(chat)));
  }

  #save(chat: OpenChat, versions: Versions): Versions {
    const key = keyOf(chat);
    this.#seen.set(key, versions);
    this.#options.stored.save(key, versions);
    return versions;
  }
}

/** Whether some of its turns are still on their way. */
const isArriving = ({ turns, turnCount = turns.length }: OpenChat) => turnCount > turns.length;

const keyOf = ({ id, cwd }: OpenChat) =>
  `artifactViewed.v1:${JSON.stringify([id, normalizeWorkspacePath(cwd ?? "")])}`;
