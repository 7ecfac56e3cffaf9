import type { Translate } from "@zundra/localization/strings";
import type { FilePreview } from "@zundra/protocol/records/files";
import type { CanvasItem } from "../../facts/artifacts/canvas-item.ts";
import {
  type CanvasViewMode,
  defaultCanvasViewMode,
  projectPreviewItem,
} from "../../facts/artifacts/canvas-items.ts";
import { fileChangeForPath } from "../../facts/changes/file-changes.ts";
import { canvasFileErrorText } from "../../facts/errors/error-feedback.ts";
import { noPreviewText } from "../../facts/paths/reveal-label.ts";
import { previewProjectByRoot, resolveChatPath } from "../../facts/paths/workspace-paths.ts";
import type { Notices } from "../notices.ts";
import type { Records } from "../records/records.ts";
import type { WorkspaceApi } from "../workspace-api.ts";
import type { WorkspaceState } from "../workspace-state.ts";
import { shownItem } from "./canvas-tabs.ts";
import {
  fileItem,
  mediaKinds,
  otherFile,
  readItem,
  savedItem,
  type WantedFile,
  wantedFile,
} from "./file-items.ts";
import type { SeenFiles } from "./seen-files.ts";
import type { OpenFileOptions } from "./open-file-options.ts";

interface Opened {
  automatic?: boolean;
}

export interface CanvasFilesOptions {
  api: WorkspaceApi | undefined;
  state: WorkspaceState;
  translate: Translate;
  notices: Pick<Notices, "setNotice">;
  records: Pick<Records, "get">;
  seen: SeenFiles;
  open: (item: CanvasItem, viewMode: CanvasViewMode, options?: Opened) => void;
  /** Tells later whether the user has opened nothing else since. */
  noteSelection: () => () => boolean;
}

/** Reads files of chats into the canvas. */
export class CanvasFiles {
  readonly #options: CanvasFilesOptions;

  constructor(options: CanvasFilesOptions) {
    this.#options = options;
  }

  /** Shows the file at once, and then what is in it. Never rejects: a file that can't be read says so. */
  readonly openCanvasFile = async (
    chatId: string,
    path: string,
    options: OpenFileOptions = {},
  ): Promise<void> => {
    const { api, state, records, seen, open } = this.#options;
    const canRead = Boolean(api?.chats?.readFile);
    const wanted = wantedFile(path, records.get(chatId), options);
    const project = options.history || wanted.lineRange ? undefined : this.#projectAt(wanted.path);
    if (project && chatId === state.getSnapshot().selected) {
      open(projectPreviewItem(project, chatId, options.turnId), "preview", options);
      return;
    }
    const item = fileItem(wanted, chatId, options, canRead);
    const { automatic, history, imageReadId, content, viewMode } = options;
    const isKnown = imageReadId || content !== undefined || history === "change";
    if (isKnown || !chatId || !canRead) {
      const isOnlyDiff = item.diff && !content && !mediaKinds.includes(item.kind);
      open(item, viewMode ?? (isOnlyDiff ? "diff" : defaultCanvasViewMode(item)), { automatic });
      return;
    }
    const mode = viewMode ?? defaultCanvasViewMode(item);
    const revision = seen.versionOf(chatId, wanted.path);
    const { canvasTabs, canvasItem } = state.getSnapshot();
    const tabs = canvasItem ? [canvasItem, ...canvasTabs] : canvasTabs;
    // What is read anew stays to be seen meanwhile.
    const {
      error: _error,
      needsReading: _needsReading,
      diff: _diff,
      ...known
    } = tabs.find((tab) => tab.id === item.id && tab.history === item.history) ?? item;
    const diff = item.diff && { diff: item.diff };
    const loading: CanvasItem = { ...known, ...diff, revision, loading: true };
    open(loading, mode, { automatic });
    await this.#read(loading, wanted, options, mode);
  };

  /** Reads the file of an item that comes back, with its chat or in the canvas. */
  readonly readAgain = async (item: CanvasItem): Promise<void> => {
    const { state, records, seen } = this.#options;
    const { error: _error, needsReading: _needsReading, ...known } = item;
    const { chatId = "", filePath = "", subtitle, lineRange, size } = known;
    const viewMode = state.getSnapshot().canvasViewMode ?? defaultCanvasViewMode(item);
    const more = { ...(subtitle && { subtitle }), ...(lineRange && { lineRange }) };
    // Until it was read once, the path is what somebody called the file.
    const how = { literalPath: size !== undefined, viewMode, ...more };
    const wanted = wantedFile(filePath, records.get(chatId), how);
    // The chat itself may still be on its way, and then tells of no version.
    const revision = seen.versionOf(chatId, wanted.path) ?? item.revision;
    const loading: CanvasItem = { ...known, revision, loading: true };
    this.#put(loading, viewMode);
    await this.#read(loading, wanted, how, viewMode);
  };

  /** Follows a link inside a web page of the chat. */
  readonly openCanvasHtmlLink = async (item: CanvasItem, link: string): Promise<void> => {
    const { api, state, translate, notices, records, seen, open } = this.#options;
    const { chatId, filePath } = item;
    const read = api?.chats?.readHtmlPreviewLink;
    if (!chatId || !filePath || !read) {
      notices.setNotice(translate("canvas.linkUnavailable"), true);
      return;
    }
    const isWanted = this.#noteWanted(item.id);
    try {
      const file = await read(chatId, filePath, link);
      if (!isWanted()) return;
      const { path, fragment } = file;
      const revision = seen.versionOf(chatId, path);
      const { diff } = fileChangeForPath(records.get(chatId), path) ?? {};
      const page: CanvasItem = {
        id: `file:${chatId}:${path}`,
        kind: "html",
        title: file.name,
        chatId,
        revision,
        previewFragment: fragment,
        ...(diff && { diff }),
      };
      seen.see(chatId, path, revision);
      open(readItem(page, file, state.getSnapshot().chat ?? undefined), "preview");
    } catch (error) {
      if (isWanted()) notices.setNotice(canvasFileErrorText(error, translate), true);
    }
  };

  /** A folder that can be run is more than its files. */
  #projectAt(path: string) {
    const { projectPreviews = [] } = this.#options.state.getSnapshot();
    return previewProjectByRoot(projectPreviews, path);
  }

  async #read(
    item: CanvasItem,
    wanted: WantedFile,
    options: OpenFileOptions,
    openingMode: CanvasViewMode,
  ): Promise<void> {
    const { api, translate } = this.#options;
    const { chatId = "", kind } = item;
    const isWanted = this.#noteWanted(item.id);
    const how = {
      ...(mediaKinds.includes(kind) && { metadataOnly: true }),
      ...(options.literalPath && { literalPath: true }),
    };
    try {
      const isPlain = Object.keys(how).length === 0;
      const file = await api?.chats?.readFile?.(chatId, wanted.path, isPlain ? undefined : how);
      if (!file || !isWanted()) return;
      await this.#show(item, file, options, openingMode);
      await this.#tellOther(chatId, wanted.asked, file.path);
    } catch (error) {
      if (!isWanted()) return;
      const saved = savedItem(item, wanted.change, translate("artifact.latestUnavailable"));
      const failed = { ...item, loading: false, error: canvasFileErrorText(error, translate) };
      const mode = saved?.kind === "diff" ? "diff" : (options.viewMode ?? openingMode);
      this.#put(saved ?? failed, mode);
    }
  }

  async #tellOther(chatId: string, asked: string, opened: string): Promise<void> {
    const { api, translate, notices } = this.#options;
    const other = otherFile(asked, opened);
    if (!other) return;
    // A link on the disk may lead from one to the other.
    const how = { literalPath: true, metadataOnly: true };
    const found = await api?.chats?.readFile?.(chatId, asked, how).catch(() => undefined);
    if (found?.path !== opened) notices.setNotice(translate("local.canvas.otherFile", other));
  }

  async #show(
    item: CanvasItem,
    file: FilePreview,
    options: OpenFileOptions,
    openingMode: CanvasViewMode,
  ): Promise<void> {
    const { translate, records, seen } = this.#options;
    const { chatId = "", filePath = "", revision, history } = item;
    const now = seen.versionOf(chatId, filePath);
    if (now && now !== revision) {
      // It was changed while it was read.
      const { diff: _diff, ...rest } = options;
      await this.openCanvasFile(chatId, filePath, rest);
      return;
    }
    const read = readItem(item, file, records.get(chatId), options);
    if (!history && !mediaKinds.includes(read.kind)) seen.see(chatId, filePath, revision);
    this.#noteFolder(chatId, [filePath, file.path], file.kind === "directory");
    const isBinary = file.kind === "binary" && !mediaKinds.includes(read.kind);
    const shown = isBinary ? { ...read, error: noPreviewText(translate) } : read;
    const usualMode = read.kind === "code" ? openingMode : "preview";
    const isFolder = read.kind === "directory";
    this.#put(shown, isFolder ? "preview" : (options.viewMode ?? usualMode));
  }

  /** Later, whether the item is still shown and nothing was opened since. */
  #noteWanted(id: string): () => boolean {
    const { state, noteSelection } = this.#options;
    const isSameAccount = state.noteAccount();
    const isSelected = noteSelection();
    return () => isSameAccount() && isSelected() && shownItem(state.getSnapshot())?.id === id;
  }

  #put(canvasItem: CanvasItem, canvasViewMode: CanvasViewMode): void {
    this.#options.state.commit({ canvasItem, canvasViewMode });
  }

  /** Links to folders look like folders once it is known. */
  #noteFolder(chatId: string, paths: readonly string[], isFolder: boolean): void {
    const { state, records } = this.#options;
    const { directoryPaths } = state.getSnapshot();
    const cwd = records.get(chatId)?.cwd;
    const keys = paths.map((path) => `${chatId}:${resolveChatPath(path, cwd)}`);
    if (keys.every((key) => Boolean(directoryPaths[key]) === isFolder)) return;
    const others = Object.entries(directoryPaths).filter(([key]) => !keys.includes(key));
    const own = isFolder ? keys.map((key) => [key, true] as const) : [];
    state.commit({ directoryPaths: Object.fromEntries([...others, ...own]) });
  }
}
