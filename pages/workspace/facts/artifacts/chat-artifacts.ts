import { pathBaseName } from "@zundra/protocol/paths";
import type { TurnItem } from "@zundra/protocol/records/turn";
import { mergeFileDiffs } from "../changes/change-diff.ts";
import { changedFilesOfChat } from "../changes/file-changes.ts";
import { sourceHostName } from "../links/source-labels.ts";
import { folderOf } from "../paths/workspace-paths.ts";
import { type ArtifactFind, artifactFinds } from "./artifact-finds.ts";
import { artifactTitle, previewableArtifactKind } from "./artifact-kinds.ts";
import { isInArtifactStore, isInScratchFolder, pathOfItem } from "./artifact-paths.ts";
import type { CanvasItem } from "./canvas-item.ts";
import { rememberedByTurn } from "./remembered-by-turn.ts";

const noArtifacts: readonly CanvasItem[] = [];

/** What a chat has made, each document once; the same list as long as nothing is new. Nobody changes it. */
export const extractChatArtifacts = rememberedByTurn<TurnItem, ArtifactFind, readonly CanvasItem[]>(
  (item, turnId, { id: chatId = "", cwd, scope }) =>
    artifactFinds(item, { chatId, turnId, cwd: cwd || undefined, scope }),
  (finds, chat) => {
    if (finds.length === 0) return noArtifacts;
    const artifacts = new Artifacts();
    for (const find of finds) artifacts.add(find);
    const versions = changedFilesOfChat(chat);
    const isThere = (item: CanvasItem) => versions.get(pathOfItem(item)) !== null;
    return sorted(artifacts.all().filter(isThere));
  },
);

class Artifacts {
  /** By file or address. */
  readonly #items = new Map<string, CanvasItem>();
  #snippets = 0;

  all(): CanvasItem[] {
    return [...this.#items.values()];
  }

  add({ item, merges }: ArtifactFind): void {
    if (item.url) this.#addWebsite(item, item.url);
    else if (item.filePath) this.#addFile(item, merges);
    else if (item.title) this.#items.set(item.id, item);
    else this.#addSnippet(item);
  }

  #addSnippet(item: CanvasItem): void {
    this.#snippets += 1;
    const { kind, language = "", content = "", id } = item;
    this.#items.set(id, { ...item, title: artifactTitle(kind, language, content, this.#snippets) });
  }

  #addWebsite(item: CanvasItem, url: string): void {
    const known = this.#items.get(url);
    const isNamed = item.title !== sourceHostName(url);
    const title = known && !isNamed ? known.title : item.title;
    this.#items.set(url, { ...known, ...item, title });
  }

  #addFile(item: CanvasItem, merges: boolean): void {
    const path = pathOfItem(item);
    const known = this.#items.get(path);
    if (known) {
      if (merges) this.#items.set(path, merged(known, item));
    } else if (merges || !this.#isCopy(path)) this.#items.set(path, item);
  }

  /** Of what an agent made in its own folder there may be one in the user's. */
  #isCopy(path: string): boolean {
    if (!isInArtifactStore(path)) return false;
    const name = pathBaseName(path);
    const isOriginal = (other: string) => isInScratchFolder(other) && pathBaseName(other) === name;
    return [...this.#items.keys()].filter(isOriginal).length === 1;
  }
}

function merged(known: CanvasItem, item: CanvasItem): CanvasItem {
  const keepsTitle = known.subtitle !== undefined && item.subtitle === undefined;
  const { title, subtitle } = keepsTitle ? known : item;
  const isSameTurn = known.turnId === item.turnId;
  const diff =
    known.diff && item.diff && isSameTurn
      ? mergeFileDiffs(known.diff, item.diff)
      : (item.diff ?? known.diff);
  return { ...known, ...item, title, ...(subtitle && { subtitle }), ...(diff && { diff }) };
}

const source = /\.(?:css|scss|less|[mc]?js|ts|tsx|jsx|py|sh|bash|zsh)$/i;

/** The page that a folder begins with, other documents, everything else, and what belongs to them. */
function rankOf({ kind, filePath = "" }: CanvasItem): number {
  if (kind === "html" && /(?:^|[\\/])index\.x?html?$/i.test(filePath)) return 0;
  if (filePath && previewableArtifactKind(kind)) return 1;
  return source.test(filePath) ? 3 : 2;
}

/** In the order in which they came, but that a folder's documents stand before its other files. */
function sorted(items: readonly CanvasItem[]): readonly CanvasItem[] {
  const placed = items.map((item) => ({
    item,
    rank: rankOf(item),
    folder: item.filePath && folderOf(pathOfItem(item)),
  }));
  for (const [place, entry] of placed.entries()) {
    if (entry.rank > 1 || !entry.folder) continue;
    const before = placed.findIndex(
      ({ folder, rank }, at) => at < place && folder === entry.folder && rank > entry.rank,
    );
    if (before < 0) continue;
    placed.splice(place, 1);
    placed.splice(before, 0, entry);
  }
  return placed.map(({ item }) => item);
}
