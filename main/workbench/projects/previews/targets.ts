import type { Dirent } from "node:fs";
import { dirname, extname, join, resolve } from "node:path";
import { listFolder } from "@zundra/system/list-folder";
import { nextStep } from "@zundra/system/steps";
import { isWithin } from "../../../files/inside.ts";
import { htmlResourceReferences } from "./html-references.ts";
import { declaresVite, hasViteOutside, installedVite } from "./packages.ts";
import {
  contentTypeOf,
  indexFile,
  isPlainFile,
  readText,
  realPathWithin,
  statusOf,
} from "./served-files.ts";

/** How a folder can be previewed. All paths are real ones. */
export interface PreviewTarget {
  /** The folder of the chat or project that it belongs to. Nothing outside is served. */
  scope: string;
  root: string;
  /** Its pages: the written one and the built one. The built one is no project of its own. */
  entryPaths: string[];
  /** The page that opens. */
  entry: string;
  /** Its files as they are, its own development server, or what it was built into. */
  mode: "static" | "vite" | "build";
  /** The folder that is served. */
  directory: string;
  /** The server's module of the installed Vite. Without it the project can't start. */
  viteModule?: string;
  /** There is one, but outside the scope. */
  installedOutside?: boolean;
}

/** Bytes of a page that is looked at. */
const largestPage = 1024 * 1024;
const mostPages = 12;
/** Of a page, that are looked for beside it. */
const mostReferences = 1000;
const mostPaths = 160;
const longestPath = 4096;
const mostFolders = 100;

/** Whether something in the folder proves that it is a web project, and how to serve it. */
export async function targetFor(scope: string, root: string): Promise<PreviewTarget | undefined> {
  await nextStep();
  if (realPathWithin(scope, root) !== root) return undefined;
  const source = indexFile(root);
  const isVite = source === join(root, "index.html") && declaresVite(root);
  if (source && !isVite && !(await hasLocalCompanions(root, source))) return undefined;
  const built = await builtPage(root, isVite);
  const authored = source ?? (await namedProjectEntry(root));
  const entryPaths = [authored, built].filter((path) => path !== undefined);
  const known = { scope, root, entryPaths };
  if (authored && isVite) {
    const viteModule = installedVite(root, scope);
    const found = viteModule ? { viteModule } : { installedOutside: hasViteOutside(root, scope) };
    return { ...known, entry: authored, mode: "vite", directory: root, ...found };
  }
  if (authored) return { ...known, entry: authored, mode: "static", directory: root };
  if (!built) return undefined;
  return { ...known, entry: built, mode: "build", directory: dirname(built) };
}

async function builtPage(root: string, isVite: boolean): Promise<string | undefined> {
  for (const name of ["dist", "build"]) {
    const folder = join(root, name);
    const page = indexFile(folder);
    if (page && (isVite || (await hasLocalCompanions(folder, page)))) return page;
  }
  return undefined;
}

/** The one page of the folder that loads something of it. */
async function namedProjectEntry(folder: string): Promise<string | undefined> {
  const pages = await firstIn(
    folder,
    mostPages + 1,
    (entry) => entry.isFile() && /^[^.].*\.html?$/i.test(entry.name),
  );
  if (pages.length > mostPages) return undefined;
  let found: string | undefined;
  for (const page of pages) {
    if (!(await hasLocalCompanions(folder, page))) continue;
    if (found) return undefined;
    found = page;
  }
  return found;
}

const elsewhere = /^(?:[a-z][\w+.-]*:|\/\/)/i;
const isPage = (path: string) => /^\.x?html?$/i.test(extname(path));

/** Whether a page loads a file that lies beside it: a page alone needs no server. */
async function hasLocalCompanions(folder: string, page: string): Promise<boolean> {
  await nextStep();
  const html = readText(page, largestPage);
  const references = html === undefined ? undefined : await htmlResourceReferences(html);
  for (const reference of [...new Set(references)].slice(0, mostReferences)) {
    await nextStep();
    if (isCompanion(folder, reference)) return true;
  }
  return false;
}

function isCompanion(folder: string, reference: string): boolean {
  const address = reference.replace(/[?#][^]*/, "").trim();
  if (!address || elsewhere.test(address)) return false;
  return [address, decoded(address)].some((way) => {
    const path = resolve(folder, way.replace(/^\//, ""));
    const isResource = contentTypeOf(path) !== undefined && !isPage(path);
    return isResource && isPlainFile(folder, path);
  });
}

function decoded(address: string): string {
  try {
    return decodeURIComponent(address);
  } catch {
    return address;
  }
}

/** The first entries that are wanted, among perhaps 100,000. A folder that can't be read holds nothing. */
async function firstIn(
  folder: string,
  most: number,
  isWanted: (entry: Dirent) => boolean,
): Promise<string[]> {
  const found: string[] = [];
  const entries = await listFolder(folder).catch((): Dirent[] => []);
  for (const [place, entry] of entries.entries()) {
    if (place % 1000 === 0) await nextStep();
    if (isWanted(entry)) found.push(join(folder, entry.name));
    if (found.length === most) break;
  }
  return found;
}

const ignoredFolders = new Set(
  "node_modules assets src public dist build vendor coverage skills".split(" "),
);

/**
 * The folders of the scope that may hold something to preview, the outer ones first: those with known previews, those
 * around the given files, and two levels below the scope.
 */
export async function candidates(
  scope: string,
  paths: readonly unknown[],
  known: Iterable<string> = [],
): Promise<string[]> {
  const folders = new Set([scope, ...[...known].filter((root) => isWithin(scope, root))]);
  for (const path of paths.slice(0, mostPaths)) {
    await nextStep();
    addAround(folders, scope, path);
  }
  for (const folder of await addBelow(folders, scope)) await addBelow(folders, folder);
  return [...folders].toSorted((a, b) => a.length - b.length || a.localeCompare(b));
}

function addAround(folders: Set<string>, scope: string, path: unknown): void {
  const isPath = typeof path === "string" && path !== "" && path.length <= longestPath;
  const real = isPath ? realPathWithin(scope, resolve(scope, path)) : undefined;
  const status = real === undefined ? undefined : statusOf(real);
  if (real === undefined || !status) return;
  let at = status.isDirectory() ? real : dirname(real);
  while (isWithin(scope, at) && folders.size < mostFolders && !folders.has(at)) {
    if (/[\\/](?:node_modules|\.git)(?:[\\/]|$)/.test(at)) return;
    folders.add(at);
    at = dirname(at);
  }
}

/** Gives what lies directly in the folder and was looked at. */
async function addBelow(folders: Set<string>, folder: string): Promise<string[]> {
  if (folders.size >= mostFolders) return [];
  await nextStep();
  const found = await firstIn(
    folder,
    mostFolders,
    (entry) =>
      entry.isDirectory() && !entry.name.startsWith(".") && !ignoredFolders.has(entry.name),
  );
  for (const path of found) if (folders.size < mostFolders) folders.add(path);
  return found;
}
