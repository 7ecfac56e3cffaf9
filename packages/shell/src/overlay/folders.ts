import { constants, type Dirent } from "node:fs";
import { access, mkdir, readdir, stat } from "node:fs/promises";
import { basename, dirname, extname, join, parse, resolve, sep } from "node:path";
import type {
  CreateProblem,
  FileQuestions,
  FolderEntry,
  FolderListing,
  FolderProblem,
  SaveTarget,
} from "../in-page/overlay/messages.ts";

/** Files looked at side by side; more would only wait for each other. */
const batch = 256;

/** What the choosers know of the disk. */
export const folders: FileQuestions = { list, createFolder, saveTarget };

async function list(folder: string, entry = ""): Promise<FolderListing> {
  const path = resolve(folder, entry);
  const steps = stepsTo(path);
  try {
    const found = await readdir(path, { withFileTypes: true });
    const entries: FolderEntry[] = [];
    for (let start = 0; start < found.length; start += batch) {
      const some = found.slice(start, start + batch).map((item) => readEntry(path, item));
      entries.push(...(await Promise.all(some)).filter((item) => item !== undefined));
    }
    return { path, steps, entries };
  } catch (error) {
    return { path, steps, entries: [], problem: problemOf(error) };
  }
}

/** Gives nothing for what can be neither opened nor entered: sockets, or links that lead nowhere. */
async function readEntry(folder: string, item: Dirent): Promise<FolderEntry | undefined> {
  const info = await stat(join(folder, item.name)).catch(() => undefined);
  const kind = info ?? item;
  if (!kind.isFile() && !kind.isDirectory()) return undefined;
  // An application of macOS is a folder that nobody sees as one.
  const isFolder =
    kind.isDirectory() && !(process.platform === "darwin" && /\.app$/i.test(item.name));
  return { name: item.name, folder: isFolder, ...(info && { modified: info.mtimeMs }) };
}

function stepsTo(path: string): FolderListing["steps"] {
  const { root } = parse(path);
  const steps = [{ name: root, path: root }];
  for (const name of path.slice(root.length).split(sep).filter(Boolean)) {
    steps.push({ name, path: join(steps.at(-1)?.path ?? root, name) });
  }
  return steps;
}

async function createFolder(folder: string, name: string): Promise<CreateProblem | null> {
  if (basename(name) !== name || name === "." || name === "..") return "invalidName";
  try {
    await mkdir(join(folder, name));
    return null;
  } catch (error) {
    const code = codeOf(error);
    if (code === "EEXIST") return "taken";
    if (code === "ENAMETOOLONG" || code === "EINVAL") return "invalidName";
    return problemOf(error) === "forbidden" ? "forbidden" : "notCreated";
  }
}

async function saveTarget(folder: string, typed: string, extension = ""): Promise<SaveTarget> {
  let path = resolve(folder, typed);
  let taken = await kindOf(path);
  if (extension && taken !== "folder" && !extname(path)) {
    path = `${path}.${extension}`;
    taken = await kindOf(path);
  }
  const target = { folder: dirname(path), name: basename(path) };
  if (taken === "folder") return { ...target, taken };
  try {
    await access(taken ? path : target.folder, constants.W_OK);
    return { ...target, ...(taken && { taken }) };
  } catch (error) {
    return { ...target, problem: problemOf(error) };
  }
}

async function kindOf(path: string): Promise<"file" | "folder" | undefined> {
  const info = await stat(path).catch(() => undefined);
  return info && (info.isDirectory() ? "folder" : "file");
}

function codeOf(error: unknown): unknown {
  return (error as NodeJS.ErrnoException).code;
}

function problemOf(error: unknown): FolderProblem {
  const code = codeOf(error);
  if (code === "EACCES" || code === "EPERM" || code === "EROFS") return "forbidden";
  return code === "ENOENT" || code === "ENOTDIR" ? "missing" : "unavailable";
}
