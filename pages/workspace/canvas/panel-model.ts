import { isLoopbackWebAddress } from "../facts/artifacts/artifact-finds.ts";
import { type ArtifactGroup, summarizeArtifacts } from "../facts/artifacts/artifact-groups.ts";
import { isCanvasKind, isDeliverable } from "../facts/artifacts/artifact-kinds.ts";
import { pathOfItem } from "../facts/artifacts/artifact-paths.ts";
import type { ArtifactKind, CanvasItem } from "../facts/artifacts/canvas-item.ts";
import { type CanvasViewMode, isSameCanvasItem } from "../facts/artifacts/canvas-items.ts";
import { canvasSurfaceFor, type CanvasSurface } from "../facts/layout-rules.ts";
import type { ProjectPreview } from "../facts/paths/workspace-paths.ts";

/** Whether both are one file or page, whichever of its states they show. */
export function isSameArtifact(a: CanvasItem | undefined, b: CanvasItem | undefined): boolean {
  if (!a || !b) return false;
  const path = pathOfItem(a);
  return (
    a.id === b.id || (path !== "" && path === pathOfItem(b)) || (Boolean(a.url) && a.url === b.url)
  );
}

/** What is drawn from its text, which may be looked at, too. */
const drawnTexts: ReadonlySet<ArtifactKind> = new Set(["html", "svg", "mermaid", "markdown"]);

/** How an item can be looked at. */
export function viewModesOf(item: CanvasItem): CanvasViewMode[] {
  const { kind, content, diff, lineRange, loading } = item;
  const isCanvas = isCanvasKind(kind);
  const isDrawn = drawnTexts.has(kind);
  // Somebody who was led to a line wants to see it.
  const hasSource = diff || (content && (kind === "mermaid" || lineRange));
  const hasCode = isCanvas ? isDrawn && hasSource : content || (!diff && !loading);
  return [
    ...(isCanvas ? (["preview"] as const) : []),
    ...(diff && (!isCanvas || isDrawn) ? (["diff"] as const) : []),
    ...(hasCode ? (["code"] as const) : []),
  ];
}

/** The files in the row below the tabs: those that belong together, or all that were changed. */
export interface FileStrip {
  isChanges: boolean;
  files: readonly CanvasItem[];
}

/** All that header and body of the canvas show, but for what the user does to the view. */
export interface PanelModel {
  item: CanvasItem;
  surface: CanvasSurface;
  /** The chat whose files it is about. */
  ownerChat: string;
  cwd: string | undefined;
  modes: readonly CanvasViewMode[];
  mode: CanvasViewMode;
  tabs: readonly CanvasItem[];
  /** What the item belongs to. */
  group: ArtifactGroup;
  /** All that the list of the header offers. */
  listed: readonly ArtifactGroup[];
  /** The projects and pages to which tabs may belong. */
  groups: readonly ArtifactGroup[];
  changedFiles: readonly CanvasItem[];
  /** Of what the list holds. */
  count: number;
  strip: FileStrip | undefined;
  isWebsite: boolean;
}

export interface PanelSources {
  item: CanvasItem;
  /** All that the chat has made. */
  items: readonly CanvasItem[];
  tabs: readonly CanvasItem[];
  viewMode: CanvasViewMode | null;
  selected: string | null;
  cwd: string | undefined;
  previews: readonly ProjectPreview[] | undefined;
}

export function panelModel(sources: PanelSources): PanelModel {
  const { items, selected, cwd } = sources;
  const current = withHistory(sources.item);
  const { allGroups, deliverableGroups, changedFiles } = summarizeArtifacts(items, cwd);
  const own = groupOf(current, allGroups);
  const group = own ?? { primary: current, files: [current] };
  const item = withKnownDiff(withKnownTitle(current, own), group);
  const { kind, history } = item;
  const isWebsite = kind === "web" && !isLoopbackWebAddress(item.url ?? "");
  const modes = viewModesOf(item);
  const mode = modeOf(sources.viewMode, modes);
  const deliverables = deliverableGroups.filter(({ primary }) => !isAside(primary));
  const isListed =
    history ||
    isWebsite ||
    isAside(item) ||
    !isDeliverable(item) ||
    (own !== undefined && deliverables.includes(own));
  const offered = isListed ? deliverables : [...deliverables, { primary: item, files: [item] }];
  const listed =
    kind === "side-question"
      ? allGroups.filter(({ primary }) => primary.kind === "side-question")
      : offered;
  return {
    item,
    surface: canvasSurfaceFor(kind),
    ownerChat: item.chatId ?? selected ?? "preview",
    cwd,
    modes,
    mode,
    tabs: openTabs(item, sources),
    group,
    listed,
    groups: own ? allGroups : [...allGroups, group],
    changedFiles,
    count: kind === "schedule" ? 0 : listed.length || changedFiles.length,
    strip: stripOf(item, mode, group, changedFiles),
    isWebsite,
  };
}

/** These open in the narrow drawer, each kind by itself. */
const isAside = ({ kind }: CanvasItem) => canvasSurfaceFor(kind) === "drawer";

/** Older tabs tell by their id alone that they show a file as a turn has left it. */
function withHistory(item: CanvasItem): CanvasItem {
  const isOfTurn = !item.history && !item.filePath && /^file:[^]*:turn:/.test(item.id);
  return isOfTurn ? { ...item, history: "change" } : item;
}

function groupOf(item: CanvasItem, groups: readonly ArtifactGroup[]): ArtifactGroup | undefined {
  const own = groups.find(({ files }) => files.some((file) => isSameArtifact(file, item)));
  if (own || !item.id.startsWith("block:") || !item.content) return own;
  // A code that was opened from the conversation is known to the chat under another name.
  const isSameCode = ({ id, kind, content }: CanvasItem) =>
    id.startsWith("snippet:") && kind === item.kind && content === item.content;
  const alike = groups.filter(({ files }) => files.some(isSameCode));
  return alike.length === 1 ? alike[0] : undefined;
}

/** A code that was opened from the conversation is only named after its language. */
function withKnownTitle(item: CanvasItem, own: ArtifactGroup | undefined): CanvasItem {
  return own && item.id.startsWith("block:") ? { ...item, title: own.primary.title } : item;
}

function withKnownDiff(item: CanvasItem, { files }: ArtifactGroup): CanvasItem {
  if (item.diff !== undefined || item.history) return item;
  const isPatch = item.kind === "diff" && item.content;
  const diff = isPatch ? item.content : files.find((file) => isSameArtifact(file, item))?.diff;
  return diff ? { ...item, diff } : item;
}

function modeOf(wanted: CanvasViewMode | null, modes: readonly CanvasViewMode[]): CanvasViewMode {
  if (wanted && wanted !== "preview" && modes.includes(wanted)) return wanted;
  return (["preview", "code", "diff"] as const).find((mode) => modes.includes(mode)) ?? "preview";
}

const familyOf = (tab: CanvasItem) => (isAside(tab) ? tab.kind : "stage");

function openTabs(item: CanvasItem, sources: PanelSources): readonly CanvasItem[] {
  if (item.kind === "schedule") return [item];
  const { selected, previews } = sources;
  const tabs = sources.tabs.filter(
    (tab) =>
      (selected === null || !tab.chatId || tab.chatId === selected) &&
      familyOf(tab) === familyOf(item),
  );
  const place = tabs.findIndex((tab) => isSameCanvasItem(tab, item, previews));
  return place < 0 ? [item, ...tabs] : tabs.with(place, item);
}

function stripOf(
  item: CanvasItem,
  mode: CanvasViewMode,
  { primary, files }: ArtifactGroup,
  changedFiles: readonly CanvasItem[],
): FileStrip | undefined {
  if (primary.kind === "project") return undefined;
  if (files.length > 1) return { isChanges: false, files };
  const isChange =
    !item.history &&
    changedFiles.length > 1 &&
    (["code", "diff"].includes(item.kind) || mode !== "preview") &&
    changedFiles.some((file) => isSameArtifact(file, item));
  return isChange ? { isChanges: true, files: changedFiles } : undefined;
}
