import { ownToolServers } from "./tool-names.ts";

const maxPathLength = 4096;

/**
 * What some system refuses: a character (all before the blank among them), an end, or a segment
 * without a name.
 */
const unportable = /[^ -\uFFFF]|[<>:"\\|?*]|[. ](?:\/|$)|^\/|\/\/|\/$/;
/** Names that Windows keeps for devices, with or without an extension. */
const deviceName = /(?:^|\/)(?:con|prn|aux|nul|com[1-9]|lpt[1-9])(?:[./]|$)/i;

/** Whether `path` is relative, stays inside its folder and names the same file on every system. */
export function isPortablePath(path: string): boolean {
  const hasLength = path.length > 0 && path.length <= maxPathLength;
  return hasLength && !unportable.test(path) && !deviceName.test(path);
}

/** In bytes, as Linux counts: it takes 255, and copies get a few more. */
const longestName = 236;

/** In UTF-8. */
function bytesOf(text: string): number {
  return Array.from(text, (character) => {
    const code = character.codePointAt(0) ?? 0;
    return code < 0x80 ? 1 : code < 0x800 ? 2 : code < 0x10000 ? 3 : 4;
  }).reduce((sum, bytes) => sum + bytes, 0);
}

/** The beginning of a name that takes no more than so many bytes. */
function shortened(name: string, bytes: number): string {
  let [end, rest] = [0, bytes];
  for (const character of name) {
    rest -= bytesOf(character);
    if (rest < 0) break;
    end += character.length;
  }
  return name.slice(0, end);
}

/** The name of a file or folder as every system takes it; `otherwise` where nothing is left of it. */
export function portableName(name: string, otherwise: string): string {
  const isShort = bytesOf(name) <= longestName;
  if (isShort && isPortablePath(name) && !name.includes("/")) return name;
  const plain = name.replace(/[^ -\uFFFF]|[<>:"/\\|?*]/g, " ").replace(/\s+/g, " ");
  const [ending = ""] = /\.[^. ]{1,16}$/.exec(plain.trim()) ?? [];
  const stem = plain.trim().slice(0, -ending.length || undefined);
  const short = shortened(stem, longestName - bytesOf(ending));
  const made = (short + ending).replace(/[. ]+$/, "");
  if (made === "") return otherwise;
  return deviceName.test(made) ? `_${made}` : made;
}

/** Whether a link at `linkPath` may lead to `target`: a relative one that stays inside the root. */
export function validRelativeLinkTarget(linkPath: string, target: string): boolean {
  const hasLength = target.length > 0 && target.length <= maxPathLength;
  if (!hasLength || /^\/|^[A-Za-z]:|[^ -\uFFFF]|\\/.test(target)) return false;

  const reached = linkPath.split("/").slice(0, -1);
  for (const segment of target.split("/")) {
    if (segment === "" || segment === ".") continue;
    if (segment !== "..") reached.push(segment);
    else if (reached.pop() === undefined) return false;
  }
  return isPortablePath(reached.join("/"));
}

/** So many links in a row lead nowhere on every system. */
const mostLinks = 40;

/**
 * Whether the way to a link's `target` leaves the folder, though each link by itself stays inside: "a/up" leads to "..",
 * and "out" to "a/up/..". `linkAt` gives the target of another link of the folder.
 */
export function leadsOut(
  linkPath: string,
  target: string,
  linkAt: (path: string) => string | undefined,
): boolean {
  const reached = linkPath.split("/").slice(0, -1);
  const ahead = target.split("/").toReversed();
  let links = 0;
  while (ahead.length > 0 && links <= mostLinks) {
    const segment = ahead.pop();
    if (!segment || segment === ".") continue;
    if (segment === "..") {
      if (reached.pop() === undefined) return true;
      continue;
    }
    reached.push(segment);
    const next = linkAt(reached.join("/"));
    if (next === undefined) continue;
    if (/^(?:\/|[A-Za-z]:)/.test(next)) return true;
    links += 1;
    reached.pop();
    ahead.push(...next.split("/").toReversed());
  }
  return false;
}

/** An absolute path of any system: "/…", "C:\…" or "\\server\share…". */
export function isAbsolutePath(value: unknown): value is string {
  return typeof value === "string" && /^(?:\/|[A-Za-z]:[\\/]|\\\\[^\\/]+\\[^\\/]+)/.test(value);
}

/** Whether a project's folder lies on a device, and is no "cloud://…", "git://…" or "browser://…". */
export const isDevicePath = (path: string | null | undefined): path is string =>
  !!path && !/^(?:cloud|git|browser):\/\//i.test(path);

const isSeparator = (character: string | undefined) => character === "/" || character === "\\";

/** The last name in `path`, whichever separators it has; "" for no path. */
export function pathBaseName(path: string | null | undefined): string {
  if (!path) return "";
  let end = path.length;
  while (end > 0 && isSeparator(path[end - 1])) end--;
  let start = end;
  while (start > 0 && !isSeparator(path[start - 1])) start--;
  return path.slice(start, end) || path;
}

/** macOS shows what lies in /var and /tmp also below /private. */
export function withoutPrivate(path: string): string {
  return path.replace(/^\/private(?=\/(?:var|tmp)(?:\/|$))/, "");
}

/**
 * The form in which folders are compared; a trailing separator means nothing. Other devices know
 * projects by this form too, in which /private/tmp stays as it is.
 */
export function normalizeProjectPath(path: string): string {
  const shown = path.startsWith("/private/var") ? withoutPrivate(path) : path;
  let end = shown.length;
  while (end > 1 && isSeparator(shown[end - 1])) end--;
  return shown.slice(0, end);
}

/** What of a project decides which chats are its own. */
export interface ProjectFolder {
  id: string;
  cwd?: string | null | undefined;
  /** "cloud", "remote-git", or a kind of local project. */
  kind?: string | null | undefined;
  defaultWorkspaceId?: string | null | undefined;
  /** Copies on other devices or in other folders. */
  replicas?: readonly { cwd?: string | null | undefined }[] | null | undefined;
}

/** What of a chat, or of the composer's choices for the next one, decides its project. */
export interface ChatFolder {
  scope?: string | null | undefined;
  cwd?: string | null | undefined;
  projectId?: string | null | undefined;
  workspaceId?: string | null | undefined;
  module?: string | null | undefined;
}

/** Whether `path` is the folder of the project or of one of its replicas. */
export function projectHasPath(
  project: Pick<ProjectFolder, "cwd" | "replicas">,
  path: string | null | undefined,
): boolean {
  if (!path) return false;
  const wanted = normalizeProjectPath(path);
  return [project, ...(project.replicas ?? [])].some(
    ({ cwd }) => cwd != null && normalizeProjectPath(cwd) === wanted,
  );
}

export function chatInProject(chat: ChatFolder, project: ProjectFolder): boolean {
  if (chat.scope !== "folder") return false;
  const inFolder = projectHasPath(project, chat.cwd);
  if (chat.projectId !== project.id) return inFolder && chat.module !== "work";
  return (
    inFolder ||
    !chat.cwd ||
    project.kind === "cloud" ||
    project.kind === "remote-git" ||
    Array.isArray(project.replicas) ||
    (!!chat.workspaceId && chat.workspaceId === project.defaultWorkspaceId)
  );
}

export function projectForChat<Project extends ProjectFolder>(
  chat: ChatFolder,
  projects: readonly Project[],
): Project | undefined {
  if (chat.scope !== "folder") return undefined;
  const named = projects.find(
    (project) => project.id === chat.projectId && chatInProject(chat, project),
  );
  return named ?? projects.find((project) => chatInProject(chat, project));
}

/** A file that an agent keeps for itself, under the name that the user should see. */
export interface RuntimePath {
  kind: "artifact" | "skill";
  name: string;
  /** Of a skill: the file that was meant. */
  leaf?: string;
}

/** The private folder of a chat, on this device or in a cloud lease. */
const runtimeFolder = (leaseFolder: string) =>
  `(?:/runtime/zundra/acp/[^/]+/[^/]+/[^/]+|/tmp/zundra-cloud-lease-[^/]+${leaseFolder})`;
const inputFile = new RegExp(
  `${runtimeFolder("/workspace")}/\\.zundra-inputs/[0-9a-f-]+\\.([0-9a-z]+)$`,
  "i",
);
const skillFile = new RegExp(
  `${runtimeFolder("/profile/zundra/acp/[^/]+")}/\\.gemini/` +
    "(?:antigravity-cli/builtin|config)/skills/([^/]+)(?:/([^]*))?$",
);

function inputName(extension: string): string {
  if (["wav", "mp3", "m4a", "aiff"].includes(extension)) return "Audio attachment";
  if (["mp4", "webm", "mov"].includes(extension)) return "Video attachment";
  return "Document attachment";
}

const lastSegment = (path: string) => path.slice(path.lastIndexOf("/") + 1);

export function classifyRuntimePath(path: string): RuntimePath | undefined {
  const extension = inputFile.exec(path)?.[1];
  if (extension) return { kind: "artifact", name: inputName(extension) };

  const [, skill, rest = ""] = skillFile.exec(path) ?? [];
  if (skill) {
    const leaf = lastSegment(rest);
    return { kind: "skill", name: skill.replace(/[-_]+/g, " "), ...(leaf && { leaf }) };
  }

  if (!path.includes("/.gemini/antigravity-cli/")) return undefined;
  return { kind: "artifact", name: lastSegment(path) || "Result" };
}

/** Where agents and the program itself keep skills: every file there belongs to one. */
const skillFolders = [
  String.raw`\.(?:agents|claude|codex)/skills`,
  String.raw`\.gemini/(?:config|antigravity-cli(?:/builtin)?)/skills`,
  String.raw`(?:runtime-core|\.?builtin|imported|plugin)-skills`,
  String.raw`\.skills`,
].join("|");
/** In a user's folder "skills" only the file that makes a skill is sure to be one. */
const fileOfSkill = new RegExp(
  `(?:^|/)(?:(?:${skillFolders})/(?:\\.[^/]+/)?([^/]+)/[^/]|skills/([^/]+)/SKILL\\.md$)`,
);
/** Copies that carry a digest in their name; only their text knows what the skill is called. */
const stagedSkill = /^zundra-.+-[0-9a-f]{8,40}$/i;

/** The skill to which a file belongs, by its path with forward slashes. */
export function skillNameOfPath(path: string): string | undefined {
  const [, known, own] = fileOfSkill.exec(path) ?? [];
  const name = known ?? own;
  return name && !stagedSkill.test(name) ? name : undefined;
}

const toolDefinitions = new RegExp(
  `/(?:${ownToolServers.join("|")})(?:/([A-Za-z]\\w*)(?:\\.\\w+)?)?/?$`,
);

/**
 * Whether `path` is the folder in which an engine keeps the definitions of our tools, or the file
 * of one `tool`. Elsewhere a folder of that name holds files like any other.
 */
export function mediaToolDefinition(path: string): { tool?: string } | undefined {
  const match = path.includes("/runtime/zundra/sdk/") ? toolDefinitions.exec(path) : null;
  return match ? { ...(match[1] && { tool: match[1] }) } : undefined;
}
