import { extname } from "node:path";
import { textStart } from "@zundra/protocol/values";

/** Systems allow 255 bytes for a name, and the file's id stands before it. */
const maximumBytes = 200;

/** Longer ones are no endings, but part of a name with a dot in it. */
const longestEnding = 16;

/**
 * The last part of a path as a name that every system takes, cut to a length. It keeps its ending, by which agents and
 * programs know what a file is.
 */
export function attachmentName(path: string, length: number): string {
  const last = path.split(/[\\/]/).findLast((part) => part !== "") ?? "";
  // oxlint-disable-next-line no-control-regex -- they are what must go
  const name = last.replace(/[\\/<>:"|?*\u0000-\u001f]+/g, "_");
  const found = extname(name);
  const ending = found.length <= longestEnding ? found : "";
  let stem = textStart(name.slice(0, name.length - ending.length), length - ending.length);
  while (Buffer.byteLength(stem + ending) > maximumBytes) stem = textStart(stem, stem.length - 1);
  return stem + ending;
}
