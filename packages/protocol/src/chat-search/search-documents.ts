import type { SearchResult } from "../records/search.ts";

/** One thing that can be found. */
export interface SearchDocument {
  result: SearchResult;
  /** What the words must all occur in, as it is shown. */
  text: string;
  /** The same in the form in which texts are compared. */
  folded: string;
  /** The name, folded; a match in it counts more. */
  name: string;
}

/** The form in which texts are compared. */
export function fold(text: string): string {
  return text.normalize("NFKC").toLocaleLowerCase();
}

export function makeDocument(result: SearchResult, text: string, name = ""): SearchDocument {
  return { result, text, folded: fold(text), name: fold(name) };
}

// No address goes past an open parenthesis that isn't closed: a megabyte of beginnings would take minutes.
const localLink = /\[([^[\]]*)\]\((?:file:\/\/|sandbox:)(?:[^\s()]|\([^\s()]*\))*\)/gi;
const deliverableLink =
  /\[[^[\]]*\]\((?:file:\/\/|sandbox:)([^\s()?#]+\.(?:xlsx|xls|csv|tsv|pdf|docx|doc|pptx|ppt|html|svg|md|json|png|jpg|jpeg|webp|gif|mp3|wav|mp4|mov|zip))(?:[\s?#][^()]*)?\)/gi;

/** A text as it is read: of links to files, only the words. */
export const withoutLocalLinks = (text: string): string => text.replace(localLink, "$1").trim();

/** The names of the files that an agent hands over in a text. */
export function deliveredFiles(text: string): string[] {
  return [...text.matchAll(deliverableLink)]
    .map(([, path = ""]) => fileNameOfPath(path))
    .filter((name) => name !== "");
}

/** The last name in a path that may be written as an address. */
export function fileNameOfPath(path: string): string {
  const decoded = decodePath(path).replaceAll("\\", "/");
  return decoded.slice(decoded.lastIndexOf("/") + 1).trim();
}

function decodePath(path: string): string {
  try {
    return decodeURIComponent(path);
  } catch {
    return path;
  }
}
