import type { Translate } from "@zundra/localization/strings";
import { pathBaseName } from "@zundra/protocol/paths";
import type { TurnRecord } from "@zundra/protocol/records/turn";
import { isCanvasKind } from "../../facts/artifacts/artifact-kinds.ts";
import type { CanvasItem } from "../../facts/artifacts/canvas-item.ts";
import {
  type CanvasViewMode,
  defaultCanvasViewMode,
  isSameCanvasItem,
  projectPreviewItem,
} from "../../facts/artifacts/canvas-items.ts";
import { normalizeWorkspacePath, previewProjectByRoot } from "../../facts/paths/workspace-paths.ts";
import type { ClientProfile } from "../page/client-profile.ts";
import type { Composer } from "../composer/composer.ts";
import { NewestRequest } from "../newest-request.ts";
import type { Notices } from "../notices.ts";
import type { Records } from "../records/records.ts";
import type { OpenChat } from "../snapshot.ts";
import type { StoredSettings } from "../settings/stored-settings.ts";
import type { Ui } from "../ui.ts";
import type { WorkspaceApi } from "../workspace-api.ts";
import type { WorkspaceState } from "../workspace-state.ts";
import { finishedTurn, resultOfTurn, type TurnWork, workOfTurn } from "./automatic-preview.ts";
import { pageToOpen } from "../browser/browser-tabs.ts";
import { CanvasFiles } from "./canvas-files.ts";
import { CanvasLayout } from "./canvas-layout.ts";
import { canvasTabsRule, shownItem, tabAfterClosing } from "./canvas-tabs.ts";
import { ChangesOnDisk } from "./changes-on-disk.ts";
import { isFileOfNow } from "./file-items.ts";
import { PreviewChoices } from "./preview-choices.ts";
import { endedTurn, followTurn } from "./newest-projects.ts";
import { fileReference, mentionOf, quotation } from "./quoting.ts";
import { SeenFiles } from "./seen-files.ts";

export type { OpenFileOptions } from "./open-file-options.ts";

export interface CanvasOptions {
  api: WorkspaceApi | undefined;
  state: WorkspaceState;
  stored: StoredSettings;
  translate: Translate;
  notices: Pick<Notices, "setNotice" | "notifyError">;
  ui: Pick<Ui, "setUi">;
  clientProfile: ClientProfile;
  records: Pick<Records, "get">;
  composer: Pick<Composer, "session" | "setDraft" | "addContextReference">;
  /** Looks for projects around these files, and settles when they are known. */
  findProjects: (paths: readonly string[]) => Promise<unknown>;
  /** The tab of a side chat is shown, or was closed. */
  sideChatShown: (id: string) => void;
  sideChatClosed: (id: string) => void;
  /** The tab of a page of the web was closed. */
  pageClosed: (item: CanvasItem) => void;
}

/** What is open beside the chat. Nothing here rejects: a file that can't be read says so itself. */
export class Canvas {
  readonly #options: CanvasOptions;
  readonly #layout: CanvasLayout;
  readonly #seen: SeenFiles;
  readonly #choices: PreviewChoices;
  readonly #changesOnDisk: ChangesOnDisk;
  readonly #selections = new NewestRequest();

  readonly openCanvasFile: CanvasFiles["openCanvasFile"];
  readonly openCanvasHtmlLink: CanvasFiles["openCanvasHtmlLink"];
  readonly resizeCanvas: CanvasLayout["resizeCanvas"];
  readonly resetCanvasSurfaceWidth: CanvasLayout["resetCanvasSurfaceWidth"];
  readonly resetLayout: CanvasLayout["resetLayout"];

  constructor(options: CanvasOptions) {
    this.#options = options;
    const { state } = options;
    state.addRule(canvasTabsRule);
    this.#choices = new PreviewChoices(options);
    const seen = (this.#seen = new SeenFiles({ ...options, reload: (item) => this.#reload(item) }));
    const layout = (this.#layout = new CanvasLayout(options));
    const files = new CanvasFiles({
      ...options,
      seen,
      open: (item, viewMode, opened) => this.#open(item, viewMode, opened),
      noteSelection: () => this.#selections.begin(),
    });
    state.addRule({
      act: (now, before) => {
        const turn = endedTurn(now, before);
        if (turn) void this.#takeResult(turn, finishedTurn(now, before) === turn);
      },
    });
    const reload = (item: CanvasItem) => void files.readAgain(item);
    this.#changesOnDisk = new ChangesOnDisk({ ...options, reload });
    state.addRule({
      act: (now) => {
        const item = shownItem(now);
        if (item?.needsReading) void files.readAgain(item);
      },
    });
    state.addRule({
      act: (now, before) => {
        // Who comes back may have changed the file in another program, and not every file tells of it.
        const isBack = now.windowActive === true && before.windowActive === false;
        const item = isBack ? shownItem(now) : undefined;
        const isSilent = item?.size !== undefined && item.modified === undefined;
        const wasRead = isSilent && !item.loading && !item.error;
        if (item && wasRead && isFileOfNow(item)) this.#reload(item);
      },
    });
    this.openCanvasFile = files.openCanvasFile;
    this.openCanvasHtmlLink = files.openCanvasHtmlLink;
    this.resizeCanvas = layout.resizeCanvas;
    this.resetCanvasSurfaceWidth = layout.resetCanvasSurfaceWidth;
    this.resetLayout = layout.resetLayout;
  }

  /** `automatic`: nobody has asked for it. */
  readonly openCanvas = (item: CanvasItem, viewMode?: CanvasViewMode, automatic?: boolean): void =>
    // Nobody waits for its file any more, since something else was shown or the canvas was closed.
    this.#open(item.loading ? { ...item, needsReading: true } : item, viewMode, { automatic });

  /** Opens a tab again, or what a chat has made: a file as it is now. */
  readonly openCanvasEntry = (entry: CanvasItem, viewMode?: CanvasViewMode): void => {
    const { api, state } = this.#options;
    const { filePath, size, diff, title, subtitle, turnId, lineRange, parentDirectory } = entry;
    const chatId = entry.chatId ?? state.getSnapshot().selected;
    const mode = viewMode ?? this.#keptMode(entry);
    if (!filePath || !isFileOfNow(entry) || !chatId || !api?.chats?.readFile) {
      this.openCanvas(entry, mode);
      return;
    }
    const known = { diff, title, subtitle, turnId, lineRange, parentDirectory, viewMode: mode };
    const told = Object.entries(known).filter(([, value]) => value !== undefined);
    // Until it was read once, the path is what somebody called the file.
    const literalPath = size !== undefined;
    void this.openCanvasFile(chatId, filePath, { literalPath, ...Object.fromEntries(told) });
  };

  /** The project that the user has looked at last beside this chat. */
  readonly preferredProjectPreview = (): CanvasItem | undefined => {
    const { projectPreviews = [], selected } = this.#options.state.getSnapshot();
    const { root } = this.#choices.current;
    const project = root === undefined ? undefined : previewProjectByRoot(projectPreviews, root);
    return project && projectPreviewItem(project, selected ?? undefined);
  };

  readonly closeCanvas = (): void => {
    this.#selections.overtake();
    this.#choices.save({ dismissed: true });
    this.#options.state.commit({ canvasOpen: false });
  };

  readonly closeCanvasTab = (item: CanvasItem): void => {
    const { state, sideChatClosed, pageClosed } = this.#options;
    const { canvasTabs, canvasItem, canvasOpen, projectPreviews } = state.getSnapshot();
    const closed = canvasTabs.find((tab) => isSameCanvasItem(tab, item, projectPreviews));
    if (item.sideQuestionId) sideChatClosed(item.sideQuestionId);
    if (!closed) return;
    if (closed.kind === "web") pageClosed(closed);
    const tabs = canvasTabs.filter((tab) => tab !== closed);
    const isShown = canvasItem !== null && isSameCanvasItem(canvasItem, closed, projectPreviews);
    const next = isShown ? tabAfterClosing(canvasTabs, closed) : canvasItem;
    if (next && canvasOpen) {
      state.commit({ canvasTabs: tabs, ...this.#layout.afterClosing(tabs, next) });
      if (isShown) this.openCanvasEntry(next);
      return;
    }
    if (canvasOpen) this.closeCanvas();
    // What is gone doesn't come back with the canvas.
    const isGone = isShown && item.kind === "side-question";
    state.commit({ canvasTabs: tabs, ...(isGone && { canvasItem: null }) });
  };

  readonly setCanvasExpanded = (canvasExpanded: boolean): void => {
    const { state } = this.#options;
    if (shownItem(state.getSnapshot())) state.commit({ canvasExpanded });
  };

  readonly markCanvasViewed = ({ id, chatId, filePath, revision }: CanvasItem): void => {
    const item = shownItem(this.#options.state.getSnapshot());
    const isShown = item?.id === id && item.revision === revision;
    if (!isShown || item.history || item.error || item.loading || !filePath || !chatId) return;
    this.#seen.see(chatId, filePath, revision);
  };

  /** Names the item in the composer, with what was selected in it. */
  readonly quoteCanvasToDraft = (item: CanvasItem, selection?: string): void => {
    const { state, translate, composer } = this.#options;
    const { draft } = state.getSnapshot();
    const mention = mentionOf(item, translate);
    const space = draft && !/\s$/.test(draft) ? " " : "";
    composer.setDraft(`${draft}${space}${quotation(mention, item, selection)}`);
    const { filePath: path, title } = item;
    if (!path || selection?.trim()) return;
    const label = title || pathBaseName(path);
    const candidate = { id: path, kind: "file" as const, label, path };
    void composer.addContextReference(candidate, fileReference(item, mention));
  };

  stop(): void {
    this.#changesOnDisk.stop();
    this.#layout.stop();
  }

  forgetAccount(): void {
    this.#selections.overtake();
    this.#seen.forgetAccount();
  }

  #open(
    item: CanvasItem,
    canvasViewMode: CanvasViewMode = defaultCanvasViewMode(item),
    { automatic = false }: { automatic?: boolean | undefined } = {},
  ): void {
    const { state, sideChatShown } = this.#options;
    const canvasItem = pageToOpen(item, state.getSnapshot(), automatic);
    this.#selections.overtake();
    const { kind, projectRoot } = canvasItem;
    const isProject = kind === "project";
    if (!automatic) this.#choices.save({ manual: !isProject, dismissed: false });
    if (isProject && projectRoot) this.#choices.save({ root: normalizeWorkspacePath(projectRoot) });
    const sidebar = this.#layout.roomFor(canvasItem);
    const shown = { canvasItem, canvasViewMode, canvasSwitcherTab: null };
    state.commit({ canvasOpen: true, ...shown, ...sidebar });
    if (canvasItem.sideQuestionId) sideChatShown(canvasItem.sideQuestionId);
    globalThis.dispatchEvent?.(new Event("zundra:canvas-opened"));
  }

  /** Whoever goes through changes or code goes on to do so in the next file. */
  #keptMode({ kind, diff }: CanvasItem): CanvasViewMode | undefined {
    const { canvasItem, canvasViewMode } = this.#options.state.getSnapshot();
    if (canvasItem?.history || isCanvasKind(kind)) return undefined;
    if (canvasViewMode === "diff") return diff ? "diff" : "code";
    return canvasViewMode === "code" ? "code" : undefined;
  }

  /** An agent has changed the file that is shown. */
  #reload({ chatId = "", filePath = "", title, subtitle, turnId, lineRange }: CanvasItem): void {
    const { canvasViewMode } = this.#options.state.getSnapshot();
    void this.openCanvasFile(chatId, filePath, {
      title,
      ...(subtitle && { subtitle }),
      ...(turnId && { turnId }),
      ...(lineRange && { lineRange }),
      ...(canvasViewMode && { viewMode: canvasViewMode }),
      automatic: true,
    });
  }

  /** What is known and shown follows each turn; something new opens only if the user wants that. */
  async #takeResult(turn: TurnRecord, isFinished: boolean): Promise<void> {
    const { state } = this.#options;
    const before = state.getSnapshot();
    if (!before.chat) return;
    const work = workOfTurn(before.chat, turn);
    const reload = (item: CanvasItem) => this.#reload(item);
    await followTurn(turn, work.folders, { ...this.#options, reload });
    const { chat, ...now } = state.getSnapshot();
    const isSameTurn = chat?.id === before.chat.id && chat.turns.at(-1)?.id === turn.id;
    const isSameView = shownItem(now)?.id === shownItem(before)?.id;
    if (isFinished && isSameTurn && isSameView) this.#openResult(chat, work);
  }

  /** Shows what a turn was about, unless the user has something else open or wants nothing. */
  #openResult(chat: OpenChat, work: TurnWork): void {
    const { api, state } = this.#options;
    const snapshot = state.getSnapshot();
    const { manual, dismissed, root } = this.#choices.current;
    const isWanted = snapshot.windowActive !== false && !manual && !dismissed;
    const result = isWanted && api?.chats?.readFile && resultOfTurn(snapshot, chat, work, root);
    if (!result) return;
    const { filePath, diff, title } = result;
    if (!filePath) this.#open(result, "preview", { automatic: true });
    else {
      void this.openCanvasFile(chat.id, filePath, {
        ...(diff && { diff }),
        title,
        turnId: work.turnId,
        viewMode: "preview",
        automatic: true,
      });
    }
  }
}
