import {
  folderOf,
  isPreviewResource,
  normalizeWorkspacePath,
  pathInList,
} from "../paths/workspace-paths.ts";
import { isDeliverable } from "./artifact-kinds.ts";
import { displayPathParts, pathOfItem } from "./artifact-paths.ts";
import type { CanvasItem } from "./canvas-item.ts";

/** What belongs together: a project or a page with its files, or one thing alone. */
export interface ArtifactGroup {
  primary: CanvasItem;
  /** The primary one first. */
  files: readonly CanvasItem[];
}

export interface ArtifactSummary {
  allGroups: readonly ArtifactGroup[];
  deliverableGroups: readonly ArtifactGroup[];
  changedFiles: readonly CanvasItem[];
  /** Of what there is to see, or else of what was changed. */
  badgeCount: number;
}

const summaries = new WeakMap<readonly CanvasItem[], { cwd: unknown; summary: ArtifactSummary }>();

export function summarizeArtifacts(
  items: readonly CanvasItem[],
  cwd?: string | null,
): ArtifactSummary {
  const known = summaries.get(items);
  if (known && known.cwd === cwd) return known.summary;
  const allGroups = groupArtifactsByProject(items);
  const deliverableGroups = allGroups.filter(({ primary }) => isDeliverable(primary));
  const changedFiles = changedFilesList(items, cwd);
  const badgeCount = deliverableGroups.length || changedFiles.length;
  const summary = { allGroups, deliverableGroups, changedFiles, badgeCount };
  summaries.set(items, { cwd, summary });
  return summary;
}

const siteAsset = /\.(?:css|scss|less|[mc]?js|ts|tsx|jsx|json|glsl|wgsl|vert|frag)$/i;

interface OpenGroup {
  primary: CanvasItem;
  /** With a slash at its end. */
  folder: string;
  files: CanvasItem[];
}

const groupOf = (primary: CanvasItem, folder: string): OpenGroup => ({
  primary,
  folder,
  files: [primary],
});

export function groupArtifactsByProject(items: readonly CanvasItem[]): ArtifactGroup[] {
  const projects = items
    .filter(({ kind, projectRoot }) => kind === "project" && projectRoot)
    .map((item) => groupOf(item, `${normalizeWorkspacePath(item.projectRoot ?? "")}/`))
    .toSorted((a, b) => b.folder.length - a.folder.length);
  const projectOf = (item: CanvasItem) => projects.find((group) => isInProject(item, group));
  const sites = items
    .filter((item) => item.kind === "html" && !projectOf(item))
    .map((item) => groupOf(item, folderOf(pathOfItem(item))));

  const groups = new Set<OpenGroup>();
  for (const item of items) {
    const group =
      projectOf(item) ??
      sites.find(({ primary }) => primary === item) ??
      siteOf(item, sites) ??
      groupOf(item, "");
    if (!group.files.includes(item)) group.files.push(item);
    // The files of a site stand where its page does.
    if (!sites.includes(group) || group.primary === item) groups.add(group);
  }
  return [...groups].map(({ primary, files }) => ({ primary, files }));
}

function isInProject(item: CanvasItem, { primary, folder }: OpenGroup): boolean {
  if (item === primary) return true;
  const path = item.filePath ? pathOfItem(item) : "";
  if (!path) return false;
  if (pathInList(primary.projectEntries ?? [], path)) return true;
  if (item.kind === "html") return path.startsWith(folder);
  const isPart = item.kind === "code" || item.kind === "diff";
  return isPart && isPreviewResource(primary.projectRoot ?? "", path);
}

/** The page to which a file belongs: the only one in the nearest folder above it that has any. */
function siteOf(item: CanvasItem, sites: readonly OpenGroup[]): OpenGroup | undefined {
  const path = item.filePath ? pathOfItem(item) : "";
  if (!siteAsset.test(path)) return undefined;
  const above = sites.filter(({ folder }) => folder && path.startsWith(folder));
  const depth = Math.max(...above.map(({ folder }) => folder.length));
  const nearest = above.filter(({ folder }) => folder.length === depth);
  return nearest.length === 1 ? nearest[0] : undefined;
}

/** The files that agents have changed, as a folder lists them. */
export function changedFilesList(items: readonly CanvasItem[], cwd?: string | null): CanvasItem[] {
  const changed = items.filter(
    ({ history, kind, filePath, diff }) =>
      !history &&
      !["project", "web", "directory"].includes(kind) &&
      filePath &&
      !/\/zundra\/artifacts\/media\//i.test(filePath) &&
      diff,
  );
  const byPath = new Map(changed.map((item) => [pathOfItem(item), item]));
  const placed = [...byPath.values()].map((item) => {
    const { dir = "", base = item.title } = displayPathParts(item.filePath, cwd) ?? {};
    return { item, dir, base };
  });
  return placed
    .toSorted((a, b) => a.dir.localeCompare(b.dir) || a.base.localeCompare(b.base))
    .map(({ item }) => item);
}
