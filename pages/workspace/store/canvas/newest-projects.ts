import type { TurnRecord } from "@zundra/protocol/records/turn";
import type { CanvasItem } from "../../facts/artifacts/canvas-item.ts";
import { pathOfItem } from "../../facts/artifacts/artifact-paths.ts";
import { changedFilesOfChat } from "../../facts/changes/file-changes.ts";
import {
  folderOf,
  isPreviewResource,
  previewProjectByRoot,
} from "../../facts/paths/workspace-paths.ts";
import { filesOfTurn, oneOfEachFolder } from "../previews/turn-files.ts";
import { hasEnded } from "../records/turn-news.ts";
import type { WorkspaceSnapshot } from "../snapshot.ts";
import type { WorkspaceState } from "../workspace-state.ts";
import { shownItem } from "./canvas-tabs.ts";

/** The turn that has just ended in the open chat, however it did. The next one may have begun at once. */
export function endedTurn(
  { chat }: WorkspaceSnapshot,
  before: WorkspaceSnapshot,
): TurnRecord | undefined {
  if (!chat || chat === before.chat || chat.id !== before.chat?.id) return undefined;
  const last = before.chat.turns.at(-1);
  if (!last || hasEnded(last)) return undefined;
  const turn = chat.turns.findLast(({ id }) => id === last.id);
  return turn && hasEnded(turn) ? turn : undefined;
}

interface NewestProjectsOptions {
  state: WorkspaceState;
  findProjects: (paths: readonly string[]) => Promise<unknown>;
  /** Reads the shown file again. */
  reload: (item: CanvasItem) => void;
}

/**
 * What a turn has made or changed is known afterwards, and what is shown of it is its newest state. That opens
 * nothing, so it asks for nobody's wishes.
 */
export async function followTurn(
  turn: TurnRecord,
  linkedFolders: readonly string[],
  options: NewestProjectsOptions,
): Promise<void> {
  const { state, findProjects, reload } = options;
  const { chat, projectPreviews = [] } = state.getSnapshot();
  if (!chat) return;
  const told = changedFilesOfChat({ ...chat, turns: [turn] }).keys();
  const changed = [...new Set([...told, ...filesOfTurn(turn)])];
  // Packages that a command has installed are in no record, and without them a known project can't start.
  const paths = [...linkedFolders, ...oneOfEachFolder(changed)];
  if (paths.length > 0 || projectPreviews.length > 0) await findProjects(paths);

  const now = state.getSnapshot();
  const item = shownItem(now);
  if (!item || now.chat?.id !== chat.id) return;
  const isPartOf = (root: string) => changed.some((path) => isPreviewResource(root, path));
  if (item.kind === "project" && item.projectRoot) {
    const project = previewProjectByRoot(now.projectPreviews ?? [], item.projectRoot);
    // Vite tells its pages itself.
    const isStatic = project?.status === "running" && project.mode !== "vite";
    if (isStatic && isPartOf(project.root)) {
      state.commit({ canvasItem: { ...item, refreshToken: turn.id } });
    }
  } else if (item.kind === "html" && item.filePath && isPartOf(folderOf(pathOfItem(item)))) {
    reload(item);
  }
}
