import { isRecord } from "@zundra/protocol/values";

/** The files that an item or a question names as about to be changed. */
export function namedPaths(payload: unknown): string[] {
  if (!isRecord(payload)) return [];
  const { changes } = payload;
  const listed = Array.isArray(changes) ? changes : [];
  const entries = [payload, ...listed].filter(isRecord);
  const paths = entries.flatMap(({ path, filePath, kind }) => [
    path ?? filePath,
    isRecord(kind) && kind.move_path,
  ]);
  const keys = isRecord(changes) ? Object.keys(changes) : [];
  return [...paths, ...keys].filter((path) => typeof path === "string");
}
