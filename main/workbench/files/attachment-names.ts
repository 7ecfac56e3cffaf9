import { textStart } from "@zundra/protocol/values";

/** Systems allow 255 bytes for a name, and the file's id stands before it. */
const maximumBytes = 200;

/** The last part of a path as a name that every system takes, cut to a length. */
export function attachmentName(path: string, length: number): string {
  const name = path.split(/[\\/]/).findLast((part) => part !== "") ?? "";
  // oxlint-disable-next-line no-control-regex -- they are what must go
  let cut = textStart(name.replace(/[\\/<>:"|?*\u0000-\u001f]+/g, "_"), length);
  while (Buffer.byteLength(cut) > maximumBytes) cut = textStart(cut, cut.length - 1);
  return cut;
}
