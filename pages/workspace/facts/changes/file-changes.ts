import type { TurnCheckpoint } from "@zundra/protocol/records/turn";
import { isAbsolutePath, pathBaseName, withoutPrivate } from "@zundra/protocol/paths";
import { withoutFileScheme } from "../paths/file-references.ts";
import { isRecord } from "@zundra/protocol/values";
import { rememberedByTurn } from "../artifacts/remembered-by-turn.ts";
import { folderOf, isQaPath, resolveChatPath } from "../paths/workspace-paths.ts";
import type { ToolCallItem } from "../tools/tool-call.ts";
import { changeContentAfter, changeDiffText, changeKind, mergeFileDiffs } from "./change-diff.ts";
import type { FileChange } from "./change-diff.ts";

interface ChangingItem extends ToolCallItem {
  id?: string | undefined;
  type?: string | undefined;
  status?: string | undefined;
  changes?: readonly FileChange[] | undefined;
  /** What a helper agent did. */
  items?: readonly ChangingItem[] | undefined;
}

export interface ChangingChat {
  cwd?: string | null | undefined;
  turns?: readonly { id: string; items?: readonly ChangingItem[] | undefined }[] | undefined;
}

interface ChangeOfItem {
  change: FileChange;
  item: ChangingItem;
}

/** Every change of a file in the order in which it was made, those of helper agents too. */
function* changesIn(items: readonly ChangingItem[] = []): Generator<ChangeOfItem> {
  for (const item of items) {
    if (item.type === "fileChange" && item.status !== "failed" && item.status !== "declined") {
      for (const change of item.changes ?? []) {
        if (isRecord(change) && typeof change.path === "string") yield { change, item };
      }
    }
    yield* changesIn(item.items);
  }
}

const isDeletion = (change: FileChange) => changeKind(change) === "delete";

/**
 * The files that a chat's agents changed, each with a text that differs from one change to the next;
 * null for a file that was deleted. The same map as long as nothing was changed.
 */
export const changedFilesOfChat = rememberedByTurn<
  ChangingItem,
  readonly [path: string, version: string | null],
  ReadonlyMap<string, string | null>
>(
  (topItem, turnId, { cwd }) =>
    [...changesIn([topItem])].flatMap(({ change, item }) => {
      const path = isQaPath(change.path) ? "" : resolveChatPath(change.path, cwd);
      const isDone = item.status === undefined || item.status === "completed";
      if (!path || !isDone) return [];
      return [[path, isDeletion(change) ? null : `${turnId}:${item.id}:${hashOf(change)}`]];
    }),
  (versions) => new Map(versions),
);

interface RecordedTurn {
  items?: readonly ChangingItem[] | undefined;
  checkpoint?: TurnCheckpoint | undefined;
}

/** Files that went while the turn ran, and of which no step tells, by their names in the chat's folder. */
export function filesGoneUntold({ items, checkpoint }: RecordedTurn): string[] {
  const gone = checkpoint?.files.filter(({ kind }) => kind === "delete") ?? [];
  if (gone.length === 0) return [];
  const told = new Set([...changesIn(items)].map(({ change }) => change.path));
  return gone
    .filter(({ path, relativePath }) => !told.has(path) && !told.has(relativePath))
    .map(({ relativePath }) => relativePath);
}

/** FNV-1a over the character codes of the record's text. */
function hashOf(change: FileChange): string {
  const text = JSON.stringify(change);
  let hash = 0x811c9dc5;
  for (let index = 0; index < text.length; index += 1) {
    hash = Math.imul(hash ^ text.charCodeAt(index), 0x01000193);
  }
  return (hash >>> 0).toString(36);
}

/** The last change of a file, with everything that its turn did to it. */
export interface FileChangeResult {
  path: string;
  diff?: string;
  reconstructedContent?: string;
}

const artifactFolder = /\/zundra\/artifacts(?:\/|$)/i;

/** The latest change of the file that an agent means by `path`, which it may have shortened. */
export function fileChangeForPath(
  chat: ChangingChat | null | undefined,
  path: string,
): FileChangeResult | null {
  const query = withoutPrivate(withoutFileScheme(path.trim()).replace(/^(?:\/?\.\.\.\/)+/, ""));
  if (!chat?.turns || !query) return null;

  const isArtifact = artifactFolder.test(query);
  const isLoose = isArtifact || !isAbsolutePath(query) || query.includes("/.../");
  const wanted = query.toLowerCase();
  const wantedEnd = `/${wanted.replace(/^\/+/, "")}`;
  const wantedName = pathBaseName(wanted);

  let exact: FileChangeResult | undefined;
  let named: FileChangeResult | undefined;
  for (const turn of chat.turns) {
    let [exactDiff, namedDiff] = ["", ""];
    for (const { change, item } of changesIn(turn.items)) {
      const changed = withoutPrivate(change.path).toLowerCase();
      if (changed === wanted || changed.endsWith(wantedEnd)) {
        exactDiff = mergeFileDiffs(exactDiff, changeDiffText(change, item));
        exact = laterResult(exact, change.path, exactDiff, changeContentAfter(change, item));
      }
      if (pathBaseName(changed) === wantedName && (isLoose || !exact)) {
        namedDiff = mergeFileDiffs(namedDiff, changeDiffText(change, item));
        const isCopy = artifactFolder.test(change.path);
        const original = named && isCopy && !artifactFolder.test(named.path) ? named : change;
        named = laterResult(named, original.path, namedDiff, changeContentAfter(change, item));
      }
    }
  }
  const hasOriginal = isArtifact && named !== undefined && !artifactFolder.test(named.path);
  return (hasOriginal ? named : (exact ?? named)) ?? null;
}

function laterResult(
  earlier: FileChangeResult | undefined,
  path: string,
  diff: string,
  content: string | undefined,
): FileChangeResult {
  const reconstructedContent = content ?? earlier?.reconstructedContent;
  return {
    path,
    diff: diff || earlier?.diff,
    ...(reconstructedContent !== undefined && { reconstructedContent }),
  };
}

const pageFile = /\.x?html?$/i;
const pageResource =
  /\.(?:css|scss|less|[mc]?js|ts|tsx|jsx|json|glsl|wgsl|svg|png|jpe?g|webp|gif|mp3|wav|ogg)$/i;

/** The one page of a chat to which all `resources` belong; null when they have none in common. */
export function htmlPageForResources(
  chat: ChangingChat | null | undefined,
  resources: readonly string[],
): string | null {
  const pages = new Set<string>();
  for (const turn of chat?.turns ?? []) {
    for (const { change } of changesIn(turn.items)) {
      if (!pageFile.test(change.path)) continue;
      const page = resolveChatPath(change.path, chat?.cwd);
      if (isDeletion(change)) pages.delete(page);
      else pages.add(page);
    }
  }
  const owners = new Set(
    resources
      .filter((path) => pageResource.test(path))
      .map((path) => nearestPage(resolveChatPath(path, chat?.cwd), pages)),
  );
  const [page] = owners;
  return owners.size === 1 && page ? page : null;
}

/** The only page in the deepest folder that holds both a page and the resource. */
function nearestPage(resource: string, pages: ReadonlySet<string>): string | undefined {
  const above = [...pages].filter((page) => resource.startsWith(folderOf(page)));
  const depth = Math.max(...above.map((page) => folderOf(page).length));
  const nearest = above.filter((page) => folderOf(page).length === depth);
  return nearest.length === 1 ? nearest[0] : undefined;
}
