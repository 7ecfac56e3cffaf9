import { realpathSync } from "node:fs";
import type { ChatSummary } from "@zundra/protocol/records/chat";
import type { WorkbenchEvent } from "@zundra/protocol/records/events";
import type { PreviewScope, PreviewView } from "@zundra/protocol/records/previews";
import type { ProjectRecord } from "@zundra/protocol/records/projects";
import { mapInSteps } from "@zundra/system/steps";
import type { PreviewAction, ProjectPreviews } from "./previews.ts";
import { statusOf } from "./served-files.ts";

export interface ChatPreviewsOptions {
  previews: ProjectPreviews;
  chat: (chatId: string) => ChatSummary | undefined;
  /** Fails when there is none. */
  project: (projectId: string) => ProjectRecord;
  /** All of them, archived ones too. */
  chats: () => readonly ChatSummary[];
  projects: () => readonly ProjectRecord[];
  /** Where a chat of the cloud works on this computer. */
  mountedFolder?: ((chatId: string) => string | undefined) | undefined;
  /** All folders in which such chats may work. */
  sharedFolders?: (() => readonly string[]) | undefined;
  emit: (event: WorkbenchEvent) => void;
}

/** Runs what lies in the folders of chats and projects, as long as one of them works there. */
export class ChatPreviews {
  readonly #options: ChatPreviewsOptions;
  #isHeld = false;

  constructor(options: ChatPreviewsOptions) {
    this.#options = options;
  }

  /** `paths`: files that tell where to look for projects. */
  async list(scope: PreviewScope, paths: readonly unknown[]): Promise<PreviewView[]> {
    return this.#options.previews.list(this.#folder(scope), paths);
  }

  async action(scope: PreviewScope, root: string, action: PreviewAction): Promise<PreviewView> {
    if (this.#isHeld) throw new Error("Zundra is shutting down.");
    // What runs must end also when its folder has gone.
    const folder = action === "stop" ? this.#lastFolder(scope) : this.#folder(scope);
    return this.#options.previews.action(folder, root, action);
  }

  /** Where the running project shows itself. */
  activeUrl = (scope: PreviewScope, root: string): string =>
    this.#options.previews.activeUrl(this.#folder(scope), root);

  path = (scope: PreviewScope, root: string): string =>
    this.#options.previews.path(this.#folder(scope), root);

  /** Starts nothing more until it is resumed. */
  hold(): void {
    this.#isHeld = true;
  }

  resume(): void {
    this.#isHeld = false;
  }

  /** A chat or project has gone, or works elsewhere: ends what is left in its folder. Nobody waits for it. */
  releaseUnscopedProjectPreviews(): void {
    const { previews, emit } = this.#options;
    if (!previews.active) return;
    this.#scopes()
      .then((scopes) => previews.stopUnscoped(scopes))
      .catch(() => {
        const message =
          "Couldn’t stop the local preview server. Close Zundra to finish stopping it.";
        emit({ type: "preview-error", message });
      });
  }

  async #scopes(): Promise<string[]> {
    const { chats, projects, sharedFolders } = this.#options;
    const folders = new Set([
      ...(sharedFolders?.() ?? []),
      ...projects().flatMap(({ state, cwd }) => (state === "removed" ? [] : cwd)),
      ...chats().flatMap(({ scope, cwd }) => (scope === "computer" || !cwd ? [] : cwd)),
    ]);
    const real = await mapInSteps(folders, (folder) => unmovedFolder(folder));
    return real.filter((folder) => folder !== undefined);
  }

  #lastFolder(scope: PreviewScope): string {
    const chosen = this.#chosenFolder(scope);
    return unmovedFolder(chosen) ?? chosen;
  }

  #folder(scope: PreviewScope): string {
    const folder = unmovedFolder(this.#chosenFolder(scope));
    if (folder && statusOf(folder)?.isDirectory()) return folder;
    throw new Error("The project folder has moved.");
  }

  #chosenFolder({ chatId, projectId }: PreviewScope): string {
    if (typeof chatId === "string" && projectId === undefined) {
      const { chat: find, mountedFolder } = this.#options;
      const chat = find(chatId);
      if (chat?.scope === "computer") {
        throw new Error("Choose a folder for this chat to preview a project.");
      }
      const folder = chat ? chat.cwd : mountedFolder?.(chatId);
      if (folder) return folder;
      throw new Error("Choose an authorized local project first.");
    }
    if (typeof projectId === "string" && chatId === undefined) {
      const { state, cwd } = this.#options.project(projectId);
      if (state !== "removed") return cwd;
      throw new Error("Choose an active project or folder chat first.");
    }
    throw new Error("Choose a project or folder chat first.");
  }
}

/** macOS has two names for some folders. */
const plain = (path: string) => path.replace(/^\/private(?=\/var\/)/, "");

/** The real path of a folder that is still where it was, and no link to another. */
function unmovedFolder(folder: string): string | undefined {
  try {
    const real = realpathSync.native(folder);
    return plain(real) === plain(folder) ? real : undefined;
  } catch {
    return undefined;
  }
}
