import type { ToolCallResult, ToolTextPart } from "@zundra/protocol/tool-results";
import { CancelledError } from "@zundra/system/limits";

export const text = (words: string): ToolTextPart => ({ type: "text", text: words });

/** An answer that says what failed. */
export function failure(
  message: string,
  structuredContent?: Record<string, unknown>,
): ToolCallResult {
  return {
    content: [text(message)],
    ...(structuredContent && { structuredContent }),
    isError: true,
  };
}

/** The words of an answer, without its pictures. */
export const wordsOf = ({ content }: ToolCallResult): string =>
  content.flatMap((part) => (part.type === "text" ? part.text : [])).join("\n");

export const cancelled = () => new CancelledError("The owning media turn ended.");

/** Numeric HTTP status of a failure, where it has one. */
export function statusOf(error: unknown): number | undefined {
  const { status } = (typeof error === "object" && error !== null ? error : {}) as {
    status?: unknown;
  };
  return typeof status === "number" ? status : undefined;
}
