import { pathBaseName } from "@zundra/protocol/paths";
import { displayPathParts } from "../../facts/artifacts/artifact-paths.ts";
import type { CanvasItem } from "../../facts/artifacts/canvas-item.ts";
import { normalizeToolPath } from "../../facts/paths/tool-paths.ts";

/** A file that was made or changed in a chat. */
export interface ChangedFileEntry {
  /** Its path, too. */
  id: string;
  /** Its path, from the chat's folder. */
  label: string;
  path: string;
  /** A title that says more than the file's name. */
  detail?: string;
  /** The program keeps it, not the project. */
  isArtifact: boolean;
}

const otherKinds = new Set(["project", "web", "directory", "side-question", "schedule"]);

function entryOf(item: CanvasItem, root: string | null | undefined): ChangedFileEntry | undefined {
  const path = item.filePath;
  if (!path || item.history === "read" || otherKinds.has(item.kind)) return undefined;
  if (/\/zundra\/artifacts\/media\//i.test(path)) return undefined;
  const label = displayPathParts(path, root)?.rel.replace(/^\/+/, "");
  if (!label) return undefined;
  const detail = item.title.trim();
  const saysMore = detail && detail !== label && detail !== pathBaseName(label);
  const isArtifact = /\/zundra\/artifacts\//i.test(path);
  return { id: path, label, path, ...(saysMore && { detail }), isArtifact };
}

/** What was changed last comes first. `items` are the chat's, in the order of its turns. */
export function recentChangedFiles(
  items: readonly CanvasItem[],
  root?: string | null,
): ChangedFileEntry[] {
  const seen = new Set<string>();
  return items.toReversed().flatMap((item) => {
    const entry = entryOf(item, root);
    if (!entry) return [];
    const path = `path:${normalizeToolPath(entry.path.replaceAll("\\", "/")).toLowerCase()}`;
    const label = `label:${entry.label.toLowerCase()}`;
    if (seen.has(path) || seen.has(label)) return [];
    seen.add(path).add(label);
    return [entry];
  });
}
