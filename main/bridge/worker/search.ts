import { type LineSearch, searchFor } from "../../workbench/files/line-search.ts";
import { BridgeError, type MountGrant } from "../context.ts";
import { readRegular } from "./file-reads.ts";
import { inParent } from "./mount-folders.ts";
import { listSmallFiles } from "./scan.ts";
import { beginsWithSecret } from "./secret-content.ts";

const largestFile = 256 * 1024;
const mostBytes = 40 * 1024 * 1024;
const mostFiles = 10_000;
const mostHits = 100;
const longestLine = 400;

export interface SearchOrder {
  query: string;
  /** The query is an expression. */
  regex: boolean;
  /** Looks only below it. */
  directory?: string | undefined;
  withinMs: number;
}

export interface SearchResult {
  hits: { path: string; line: number; text: string }[];
  /** There may be more. */
  truncated: boolean;
  filesSearched: number;
}

/** Finds lines in the small files of the folder, in either letter case. Secrets and what git leaves out stay out. */
export function search(mount: MountGrant, order: SearchOrder): SearchResult {
  const until = performance.now() + order.withinMs;
  const find = lineSearch(order);
  const folder = order.directory ? `${order.directory}/` : "";
  const result: SearchResult = { hits: [], truncated: false, filesSearched: 0 };
  let bytesRead = 0;
  for (const { path, size, isTracked } of listSmallFiles(mount)) {
    if (size > largestFile || !path.startsWith(folder)) continue;
    bytesRead += size;
    const isOver =
      bytesRead > mostBytes || result.filesSearched >= mostFiles || performance.now() > until;
    if (isOver) return { ...result, truncated: true };
    result.filesSearched += 1;
    for (const { line, text } of find(
      textIn(mount, path, isTracked),
      mostHits - result.hits.length,
    )) {
      result.hits.push({ path, line, text: text.slice(0, longestLine) });
    }
    if (result.hits.length >= mostHits) return { ...result, truncated: true };
  }
  return result;
}

function lineSearch({ query, regex }: SearchOrder): LineSearch {
  try {
    return searchFor(query, regex);
  } catch (error) {
    throw new BridgeError("scope", { cause: error });
  }
}

/** Nothing for what is no text, has changed since it was found, or is a secret that git doesn't know of. */
function textIn(mount: MountGrant, path: string, isTracked: boolean): string {
  try {
    const bytes = inParent(mount, path, (name) => readRegular(name, largestFile).bytes);
    const isOut = bytes.includes(0) || (!isTracked && beginsWithSecret(bytes));
    return isOut ? "" : bytes.toString();
  } catch {
    return "";
  }
}
