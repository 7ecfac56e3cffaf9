import { isAbsolutePath, withoutPrivate } from "@zundra/protocol/paths";

/** A project that runs in a preview of its own. */
export interface ProjectPreview {
  root: string;
  title: string;
  /** Its pages. */
  entryPaths: readonly string[];
}

const attachment = /^\s*zundra-attachment:/i;
const leaseWorkspace = /^\/tmp\/zundra-cloud-lease-[\w-]+\/workspace\//;
/** A folder that isn't on this device, so that nothing can be joined to it. */
const remoteFolder = /^(?:cloud|git):\/\//i;

/**
 * The form in which paths of the own disk, of cloud copies and of attachments are compared; "" for
 * one that leads out of its folder or holds a control character, which is all before the blank.
 */
export function normalizeWorkspacePath(path: string): string {
  if (/[^ -\uFFFF]/.test(path)) return "";
  if (attachment.test(path)) return path.trim();

  const local = withoutPrivate(path).replaceAll("\\", "/").replace(leaseWorkspace, "");
  const kept: string[] = [];
  for (const segment of local.split("/")) {
    if (segment === "" || segment === ".") continue;
    if (segment !== "..") kept.push(segment);
    else if (kept.pop() === undefined) return "";
  }
  return (local.startsWith("/") ? "/" : "") + kept.join("/");
}

/** The same for a path that may be relative to the chat's folder. */
export function resolveChatPath(path: string, cwd: string | null | undefined): string {
  const isWhole: boolean = !path || attachment.test(path) || isAbsolutePath(path);
  if (isWhole || !cwd || remoteFolder.test(cwd)) return normalizeWorkspacePath(path);
  return normalizeWorkspacePath(`${cwd}/${path}`);
}

export function pathInList(paths: readonly string[], path: string): boolean {
  const wanted = normalizeWorkspacePath(path);
  return wanted !== "" && paths.some((other) => normalizeWorkspacePath(other) === wanted);
}

/** Whether a file is left over from a check of the program itself. */
export function isQaPath(path: string): boolean {
  return /(?:^|[\\/])\.zundra-qa(?:[\\/]|$)/i.test(path);
}

const resourceExtension = new RegExp(
  "\\.(?:css|scss|less|[mc]?js|ts|tsx|jsx|json|glsl|wgsl|vert|frag|wasm|pck|glb|gltf|" +
    "a?png|jpe?g|svg|webp|gif|ico|avif|bmp|tiff?|mp3|wav|og[gav]|flac|m4a|aac|opus|mp4|webm|" +
    "mov|m4v|woff2?|ttf|otf|eot)$",
  "i",
);

/** The folder of a file, with the slash at its end. */
export function folderOf(path: string): string {
  return path.slice(0, path.lastIndexOf("/") + 1);
}

/** Whether the preview of the project at `root` serves a file, and no page nearer to it does. */
export function isPreviewResource(
  root: string,
  path: string,
  entryPaths: readonly string[] = [],
): boolean {
  const folder = `${normalizeWorkspacePath(root)}/`;
  const file = normalizeWorkspacePath(path);
  if (folder === "/" || !file.startsWith(folder) || !resourceExtension.test(file)) return false;
  if (/\/(?:node_modules|\.git)\//.test(file.slice(folder.length - 1))) return false;
  return !entryPaths.some((entryPath) => {
    const entry = normalizeWorkspacePath(entryPath);
    const entryFolder = folderOf(entry);
    const isInner = entryFolder.length > folder.length && entryFolder.startsWith(folder);
    return isInner && /\.x?html?$/i.test(entry) && file.startsWith(entryFolder);
  });
}

/** The preview that has `path` among its pages, or else, unless `entriesOnly`, one that serves it. */
export function previewProjectForPath<Preview extends ProjectPreview>(
  previews: readonly Preview[],
  path: string,
  entriesOnly = false,
  entryPaths: readonly string[] = [],
): Preview | undefined {
  const length = ({ root }: Preview) => normalizeWorkspacePath(root).length;
  const deepestFirst = previews.toSorted((a, b) => length(b) - length(a));
  const owner = deepestFirst.find((preview) => pathInList(preview.entryPaths, path));
  if (owner || entriesOnly) return owner;
  return deepestFirst.find(({ root }) => isPreviewResource(root, path, entryPaths));
}

/** The preview whose folder is `path` itself. */
export function previewProjectByRoot<Preview extends ProjectPreview>(
  previews: readonly Preview[],
  path: string,
  cwd?: string | null,
): Preview | undefined {
  if (!cwd && !isAbsolutePath(path)) return undefined;
  const wanted = resolveChatPath(path, cwd);
  return previews.find(({ root }) => pathInList([root], wanted));
}
