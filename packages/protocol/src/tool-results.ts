import { isRecord } from "./values.ts";

/** The engine's words for an added and a removed line of a change; any other line is context. */
export const LINE_ACTION_INSERT = "LINE_ACTION_INSERT";
export const LINE_ACTION_DELETE = "LINE_ACTION_DELETE";

/** The record that a tool answered beside its text, if it did. */
export function structuredContentOf(result: unknown): Record<string, unknown> | undefined {
  const content = isRecord(result) ? result.structuredContent : undefined;
  return isRecord(content) ? content : undefined;
}
