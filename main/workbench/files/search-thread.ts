import {
  emptyVisit,
  filesAtOnce,
  searchLimits,
  type SearchOrder,
  type Visit,
  type VisitOrder,
} from "./folder-visit.ts";
import { searchFor, type LineSearch } from "./line-search.ts";
import { skippedFolders } from "./skipped-folders.ts";
import { secretKindOf } from "@zundra/protocol/secrets";

// The build makes one script of this module, to run in a thread, and a script can't import these.
const {
  closeSync,
  constants,
  fstatSync,
  lstatSync,
  openSync,
  readdirSync,
  readSync,
  realpathSync,
} = process.getBuiltinModule("node:fs");
const path = process.getBuiltinModule("node:path");
const { parentPort } = process.getBuiltinModule("node:worker_threads");

parentPort?.on("message", (order: VisitOrder) => parentPort.postMessage(answer(order), []));

let prepared: { query: string; isExpression: boolean; findLines: LineSearch } | undefined;

function answer({ search, folder, files }: VisitOrder): Visit {
  const { query, isExpression } = search;
  if (prepared?.query !== query || prepared.isExpression !== isExpression) {
    try {
      prepared = { query, isExpression, findLines: searchFor(query, isExpression) };
    } catch {
      return { ...emptyVisit(), isInvalidExpression: true };
    }
  }
  if (folder === undefined) return emptyVisit();
  try {
    const visit = visitFolder(folder, files, search, prepared.findLines);
    // A link that took the folder's place may have led elsewhere meanwhile.
    if (realpathSync(folder) === folder) return visit;
  } catch {
    // The folder can't be listed, or has gone.
  }
  return { ...emptyVisit(), isPartial: true };
}

function visitFolder(
  folder: string,
  files: readonly string[] | undefined,
  { over }: SearchOrder,
  findLines: LineSearch,
): Visit {
  const visit = emptyVisit();
  let bytes = 0;
  for (const name of files ?? list(folder, visit)) {
    if (over[0] || bytes > searchLimits.read || visit.found.length >= searchLimits.matches) break;
    try {
      bytes += searchFile(folder, name, visit, findLines);
    } catch {
      visit.isPartial = true;
    }
  }
  return visit;
}

/** Gives the files to begin with, and puts down what else is in the folder. */
function list(folder: string, visit: Visit): string[] {
  const files: string[] = [];
  for (const entry of readdirSync(folder, { withFileTypes: true })) {
    if (skippedFolders.has(entry.name) || secretKindOf(entry.name)) continue;
    if (entry.isDirectory()) visit.folders.push(entry.name);
    else if (entry.isFile()) files.push(entry.name);
  }
  visit.rest = files.splice(filesAtOnce);
  return files;
}

const buffer = Buffer.allocUnsafe(searchLimits.file);

/** Gives the number of bytes that were read. */
function searchFile(folder: string, name: string, visit: Visit, findLines: LineSearch): number {
  const size = readIntoBuffer(path.join(folder, name));
  if (size === undefined) return 0;
  const file = visit.sizes.push(size) - 1;
  const bytes = buffer.subarray(0, size);
  const isText = !bytes.includes(0);
  const found = isText ? findLines(bytes.toString(), searchLimits.matches) : [];
  for (const line of found) visit.found.push({ file, name, ...line });
  return size;
}

// Windows has neither of the last two.
const readWithoutFollowing = constants.O_RDONLY | constants.O_NOFOLLOW | constants.O_NONBLOCK;

/** Gives nothing for a file that is too large, or that something else took the place of. */
function readIntoBuffer(path: string): number | undefined {
  if (process.platform === "win32" && lstatSync(path).isSymbolicLink()) return undefined;
  const file = openSync(path, readWithoutFollowing);
  try {
    const status = fstatSync(file);
    if (!status.isFile() || status.size > searchLimits.file) return undefined;
    return readSync(file, buffer, 0, status.size, 0);
  } finally {
    closeSync(file);
  }
}
