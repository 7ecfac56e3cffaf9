import { itemsForChat } from "@zundra/protocol/chat-list";
import { pathBaseName } from "@zundra/protocol/paths";
import type { PreviewView } from "@zundra/protocol/records/previews";
import type { TurnCheckpoint, TurnRecord } from "@zundra/protocol/records/turn";
import type { ScheduledTask } from "@zundra/protocol/records/schedules";
import type { CanvasItem } from "../facts/artifacts/canvas-item.ts";
import { projectPreviewItem } from "../facts/artifacts/canvas-items.ts";
import { extractChatArtifacts } from "../facts/artifacts/chat-artifacts.ts";
import { pathInList } from "../facts/paths/workspace-paths.ts";
import { keepUnchanged } from "../store/keep-unchanged.ts";
import { scheduleCanvasItem } from "../store/schedules/schedule-tabs.ts";
import { sideQuestionItem } from "../store/side-questions/side-messages.ts";
import type { SideQuestion, WorkspaceSnapshot } from "../store/snapshot.ts";

type Shown = Pick<
  WorkspaceSnapshot,
  "chat" | "selected" | "projectPreviews" | "sideQuestions" | "schedules"
>;

const nothing: readonly never[] = [];

/** What opens on the stage: what the chat has made, the projects in its folder, and pages that commands made. */
export function stageItemsOfChat({
  chat,
  selected,
  projectPreviews = nothing,
}: Omit<Shown, "sideQuestions" | "schedules">): readonly CanvasItem[] {
  const artifacts = chat ? extractChatArtifacts(chat) : nothing;
  const items =
    projectPreviews.length > 0 ? withProjects(artifacts, projectPreviews, selected) : artifacts;
  const pages = chat?.turns.flatMap(pagesOfTurn) ?? nothing;
  return pages.length > 0 ? withPages(items, pages, selected) : items;
}

/** All that can be open beside the open chat. The same list while nothing in it has changed. */
export const canvasItemsOfChat = (snapshot: Shown): readonly CanvasItem[] =>
  withSchedules(
    withSideChats(stageItemsOfChat(snapshot), snapshot.sideQuestions, snapshot.selected),
    snapshot.schedules,
    snapshot.selected,
  );

const withProjects = rememberLast(
  (
    artifacts: readonly CanvasItem[],
    previews: readonly PreviewView[],
    chatId: string | null,
  ): readonly CanvasItem[] => {
    const known = artifacts.flatMap(({ filePath }) => filePath ?? []);
    const projects = previews.flatMap((preview) => {
      const pages = chatId === null ? [] : preview.entryPaths;
      return [
        projectPreviewItem(preview, chatId ?? undefined),
        ...pages.filter((path) => !pathInList(known, path)).map((path) => pageItem(path, chatId)),
      ];
    });
    return [...artifacts, ...projects];
  },
);

interface RecordedPage {
  path: string;
  isGone: boolean;
}

/** A command may have unpacked a whole manual, whose first pages are enough. */
const mostPages = 6;
const pagesOfCheckpoints = new WeakMap<TurnCheckpoint, readonly RecordedPage[]>();

/** Of what a command did only the record of the turn's files tells. */
function pagesOfTurn({ checkpoint }: Pick<TurnRecord, "checkpoint">): readonly RecordedPage[] {
  if (!checkpoint) return nothing;
  const known = pagesOfCheckpoints.get(checkpoint);
  if (known) return known;
  const pages = checkpoint.files
    .filter(({ path }) => /\.x?html?$/i.test(path))
    .map(({ path, kind }) => ({ path, isGone: kind === "delete" }));
  const made = pages.filter(({ isGone }) => !isGone);
  const first = made.toSorted((a, b) => a.path.length - b.path.length).slice(0, mostPages);
  const found = [...pages.filter(({ isGone }) => isGone), ...first];
  pagesOfCheckpoints.set(checkpoint, found);
  return found;
}

const withPages = rememberLast(
  (items: readonly CanvasItem[], recorded: readonly RecordedPage[], chatId: string | null) => {
    const pages = new Map(recorded.map(({ path, isGone }) => [path, isGone]));
    const known = items.flatMap(({ filePath }) => filePath ?? []);
    const roots = items.flatMap(({ projectRoot }) => (projectRoot ? `${projectRoot}/` : []));
    const others = [...pages].filter(
      ([path, isGone]) =>
        !isGone && !pathInList(known, path) && !roots.some((root) => path.startsWith(root)),
    );
    return [...items, ...others.map(([path]) => pageItem(path, chatId))];
  },
);

const pageItem = (filePath: string, chatId: string | null): CanvasItem => ({
  id: `file:${chatId}:${filePath}`,
  kind: "html",
  title: pathBaseName(filePath) || filePath,
  filePath,
  ...(chatId !== null && { chatId }),
});

const withSideChats = rememberLast(
  (
    items: readonly CanvasItem[],
    sideQuestions: Readonly<Record<string, SideQuestion>>,
    selected: string | null,
  ): readonly CanvasItem[] => {
    const own = Object.values(sideQuestions).filter(({ chatId }) => chatId === selected);
    return own.length > 0 ? [...items, ...own.map(sideQuestionItem)] : items;
  },
);

const withSchedules = rememberLast(
  (
    items: readonly CanvasItem[],
    schedules: readonly ScheduledTask[],
    selected: string | null,
  ): readonly CanvasItem[] =>
    itemsForChat(schedules, selected).length > 0 ? [...items, scheduleCanvasItem(selected)] : items,
);

/** A page shows one chat at a time, so that the last answer is the one that is asked for again. */
function rememberLast<Given extends readonly unknown[]>(
  make: (...given: Given) => readonly CanvasItem[],
): typeof make {
  let last: { given: Given; items: readonly CanvasItem[] } | undefined;
  return (...given) => {
    if (!last || given.some((value, place) => value !== last?.given[place])) {
      last = { given, items: keepUnchanged(last?.items, make(...given)) };
    }
    return last.items;
  };
}
