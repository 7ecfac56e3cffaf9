import type { Translate } from "@zundra/localization/strings";
import type { PreviewState, PreviewView } from "@zundra/protocol/records/previews";
import { UserError } from "@zundra/protocol/user-error";
import type { CanvasItem } from "../../facts/artifacts/canvas-item.ts";
import { extractChatArtifacts } from "../../facts/artifacts/chat-artifacts.ts";
import { normalizeWorkspacePath, previewProjectByRoot } from "../../facts/paths/workspace-paths.ts";
import { shownItem } from "../canvas/canvas-tabs.ts";
import { keepUnchanged } from "../keep-unchanged.ts";
import { NewestRequest } from "../newest-request.ts";
import type { Notices } from "../notices.ts";
import type { StoredSettings } from "../settings/stored-settings.ts";
import type { OpenChat } from "../snapshot.ts";
import type { WorkspaceApi } from "../workspace-api.ts";
import type { WorkspaceState } from "../workspace-state.ts";
import { isSamePreviewFolder, previewFolder } from "./preview-folder.ts";
import { filesOfTurn, oneOfEachFolder } from "./turn-files.ts";

export interface PreviewsOptions {
  api: WorkspaceApi | undefined;
  state: WorkspaceState;
  stored: StoredSettings;
  translate: Translate;
  notices: Pick<Notices, "notifyError">;
}

const none: readonly PreviewView[] = [];
const mostPaths = 160;

/** Whose own configuration is a program, which an agent may just have written: the user alone starts it. */
const runsPrograms = ({ mode }: PreviewView) => mode === "vite";

const stopKey = (root: string) => `previewStopped.v1:${normalizeWorkspacePath(root)}`;

/** Projects that run beside the chat. None of this rejects. */
export class Previews {
  readonly #options: PreviewsOptions;
  readonly #listings = new NewestRequest();
  /** What was started or stopped in this page doesn't start by itself any more. */
  readonly #controlled = new Set<string>();

  constructor(options: PreviewsOptions) {
    this.#options = options;
    options.state.addRule({
      settle: (next, before) => {
        if (!next.projectPreviews || isSamePreviewFolder(next, before)) return undefined;
        // With its first message a new chat takes over what runs in its folder.
        const isSameFolder = previewFolder(next)?.cwd === previewFolder(before)?.cwd;
        return isSameFolder ? undefined : { projectPreviews: undefined };
      },
      act: (now, before) => {
        if (!isSamePreviewFolder(now, before)) {
          this.#listings.overtake();
          void this.refreshProjectPreviews(now.chat ? filesOf(now.chat) : []);
        }
        const item = shownItem(now);
        // The project in which the next chat was to work has gone, and what runs in it with it.
        const isLeft = !previewFolder(now) && previewFolder(before) && now.selected === null;
        if (item?.kind === "project" && isLeft) {
          options.state.commit({ canvasOpen: false, canvasItem: null, canvasViewMode: null });
          return;
        }
        const isNews = item !== shownItem(before) || now.projectPreviews !== before.projectPreviews;
        if (isNews && item?.kind === "project" && item.projectRoot) {
          this.ensureProjectPreview(item.projectRoot);
        }
      },
    });
  }

  /** The tab with all of them. */
  readonly projectList = (): CanvasItem => {
    const { state, translate } = this.#options;
    const { selected } = state.getSnapshot();
    return {
      id: "project-preview-list",
      kind: "project",
      title: translate("artifact.projects"),
      ...(selected !== null && { chatId: selected }),
    };
  };

  /** Looks again for projects, also around these files. Gives what is known then. */
  readonly refreshProjectPreviews = async (
    paths: readonly string[] = [],
  ): Promise<readonly PreviewView[]> => {
    const { api, state } = this.#options;
    const list = api?.projectPreviews?.list;
    const folder = previewFolder(state.getSnapshot());
    if (!list || !folder) return none;
    const isNewest = this.#listings.begin();
    const isSameAccount = state.noteAccount();
    try {
      const known = this.#known.flatMap(({ entryPaths }) => entryPaths);
      const asked = [...new Set([...paths, ...known])].slice(0, mostPaths);
      const listed = await list(folder.scope, asked);
      if (isNewest() && isSameAccount()) {
        const projectPreviews = keepUnchanged(this.#known, listed.map(this.#newest));
        state.commit({ projectPreviews });
      }
    } catch {
      // What was known before is still the best guess.
    }
    return this.#known;
  };

  readonly controlProjectPreview = async (
    root: string,
    action: "start" | "restart" | "stop",
    { automatic = false }: { automatic?: boolean } = {},
  ): Promise<void> => {
    const { api, state, stored, notices } = this.#options;
    this.#controlled.add(normalizeWorkspacePath(root));
    if (!automatic) stored.save(stopKey(root), action === "stop");
    const folder = previewFolder(state.getSnapshot());
    if (!folder) return;
    const isHere = this.#noteFolder(folder.key);
    try {
      const preview = await api?.projectPreviews?.action?.(
        folder.scope,
        root,
        automatic ? "show" : action,
      );
      if (preview && isHere()) this.previewChanged(preview);
    } catch (cause) {
      if (!isHere()) return;
      const key = `artifact.project.error.${action === "stop" ? "stop" : "start"}`;
      notices.notifyError(new UserError(key, {}, { cause }));
      // What is missing now is told where the project is shown.
      void this.refreshProjectPreviews();
    }
  };

  /** Shows the running page in the user's browser, or the folder in the system's file manager. */
  readonly openProjectPreviewLocation = async (
    root: string,
    place: "browser" | "folder",
  ): Promise<void> => {
    const { api, state, notices } = this.#options;
    const { openBrowser, openFolder } = api?.projectPreviews ?? {};
    const folder = previewFolder(state.getSnapshot());
    if (!folder) return;
    try {
      await (place === "browser" ? openBrowser : openFolder)?.(folder.scope, root);
    } catch (error) {
      notices.notifyError(error);
    }
  };

  /** Starts what is looked at, once, unless the user has stopped it before or must agree first. */
  readonly ensureProjectPreview = (root: string): void => {
    const preview = previewProjectByRoot(this.#known, root);
    if (!preview || runsPrograms(preview)) return;
    const { available, status, revision } = preview;
    const isFresh = available && status === "stopped" && revision === 0;
    if (!isFresh || this.#controlled.has(normalizeWorkspacePath(root))) return;
    if (this.#options.stored.read(stopKey(root)) === true) return;
    void this.controlProjectPreview(root, "start", { automatic: true });
  };

  /** Older news than what is known changes nothing. */
  readonly previewChanged = (changed: PreviewState): void => {
    const isOlder = ({ root, revision }: PreviewView) =>
      root === changed.root && revision < changed.revision;
    if (!this.#known.some(isOlder)) return;
    const projectPreviews = this.#known.map((known) =>
      isOlder(known) ? withState(known, changed) : known,
    );
    this.#options.state.commit({ projectPreviews });
  };

  forgetAccount(): void {
    this.#listings.overtake();
    this.#controlled.clear();
  }

  get #known(): readonly PreviewView[] {
    return this.#options.state.getSnapshot().projectPreviews ?? none;
  }

  /** An event may have been quicker than the list. */
  readonly #newest = (listed: PreviewView): PreviewView => {
    const known = this.#known.find(({ root }) => root === listed.root);
    return known && known.revision > listed.revision ? withState(listed, known) : listed;
  };

  #noteFolder(key: string): () => boolean {
    const { state } = this.#options;
    const isSameAccount = state.noteAccount();
    return () => isSameAccount() && previewFolder(state.getSnapshot())?.key === key;
  }
}

function withState(
  { title, entryPaths, mode, available, installedOutside }: PreviewView,
  state: PreviewState,
): PreviewView {
  return {
    ...state,
    title,
    entryPaths,
    mode,
    available,
    ...(installedOutside && { installedOutside }),
  };
}

/** The newest first: they tell best where projects lie. */
const filesOf = (chat: OpenChat) => [
  ...extractChatArtifacts(chat)
    .flatMap(({ filePath }) => filePath ?? [])
    .toReversed(),
  ...oneOfEachFolder(chat.turns.toReversed().flatMap(filesOfTurn)),
];
