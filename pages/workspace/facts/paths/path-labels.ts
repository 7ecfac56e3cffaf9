import { classifyRuntimePath, pathBaseName } from "@zundra/protocol/paths";
import { normalizeToolPath, uuidPattern } from "./tool-paths.ts";

/** How a path is told to the user. */
export interface PathLabel {
  /** For a line with other things on it. */
  short: string;
  display: string;
}

const leaseFolder = String.raw`^/tmp/zundra-cloud-lease-[\w-]+/workspace`;
const scratchFolder = "/zundra/workspaces/(?:[0-9a-f-]{36}|\\d{4}-\\d{2}-\\d{2}-[0-9a-f-]{6,36})";
const workspacePath = new RegExp(`(?:${leaseFolder}|${scratchFolder})(?:/([^]*))?$`, "i");
const artifactPath = /\/zundra\/artifacts(?:\/([^]*))?$/;
const artifactStore = /^media\/[0-9a-f]{64}(?:\/[0-9a-f]{64})?(?:\/|$)/;
const runtimePath = new RegExp(
  "/zundra/runtime/([^/]+)/[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}(?:/([^]*))?$",
  "i",
);

const same = (text: string): PathLabel => ({ short: text, display: text });

/** A path below a folder that the reader knows: whole while it fits on a line. */
const relative = (path: string): PathLabel => ({
  short: path.length <= 36 ? path : pathBaseName(path),
  display: path,
});

/**
 * What a path is called: relative to the chat's folder, and by what it means where the program
 * itself has put the file.
 */
export function pathDisplayLabel(given: string, root?: string): PathLabel {
  const path = withSlashes(normalizeToolPath(given));
  return path ? (ownPathLabel(path) ?? labelBelow(path, root) ?? outerPathLabel(path)) : same("");
}

/** Paths of Windows with the separators of all others, so that one set of rules fits both. */
function withSlashes(path: string): string {
  return /^(?:[A-Za-z]:\\|\\\\)/.test(path) ? path.replaceAll("\\", "/") : path;
}

function ownPathLabel(path: string): PathLabel | undefined {
  const known = classifyRuntimePath(path);
  if (known?.kind === "skill") {
    const leaf = known.leaf === "SKILL.md" ? undefined : known.leaf;
    return {
      short: leaf ?? known.name,
      display: ["Zundra skills", known.name, leaf].filter(Boolean).join(" / "),
    };
  }
  if (known) return { short: known.name, display: `Zundra files / ${known.name}` };
  if (!path.includes("zundra")) return undefined;

  const workspace = workspacePath.exec(path);
  if (workspace) return workspace[1] ? relative(workspace[1]) : same("Workspace");
  const artifact = artifactPath.exec(path);
  if (artifact) {
    return same(pathBaseName((artifact[1] ?? "").replace(artifactStore, "")) || "Artifacts");
  }
  const [, name, rest] = runtimePath.exec(path) ?? [];
  if (!name) return undefined;
  const display = ["runtime", name, rest].filter(Boolean).join("/");
  return { short: rest ? pathBaseName(rest) : display, display };
}

function labelBelow(path: string, root: string | undefined): PathLabel | undefined {
  const folder = root ? withSlashes(normalizeToolPath(root)) : "";
  if (!folder) return undefined;
  if (path === folder) {
    const name = pathBaseName(folder);
    return same(uuidPattern.test(name) ? "Workspace" : name);
  }
  return path.startsWith(`${folder}/`) ? relative(path.slice(folder.length + 1)) : undefined;
}

function outerPathLabel(path: string): PathLabel {
  const segments = path.split("/").filter(Boolean);
  const last = segments.at(-1) ?? path;
  const short = uuidPattern.test(last) ? (segments.at(-2) ?? last) : last;
  return { short, display: path.replace(/^\/Users\/[^/]+/, "~") };
}

/** A path in a running text: only those that mean nothing to the reader are replaced. */
export function runtimePathDisplay(path: string, root?: string): string {
  const isOwn = path.startsWith("/tmp/zundra-cloud-lease-") || classifyRuntimePath(path);
  return isOwn ? pathDisplayLabel(path, root).display : path;
}
