/**
 * Bytes of an answer that every agent takes whole. Claude Code puts a longer one into a file that its model must look
 * for, and Codex cuts out the middle.
 */
export const longestAnswer = 45_000;

/** Bytes for what a tool has read. The rest is for what is told of it. */
export const longestReading = 36_000;

export interface TextPart {
  text: string;
  /** Where the next part begins. Nothing after the last one. */
  next?: number;
}

/** The part of a long text that begins at a position, up to so many bytes, and ends with a line where it can. */
export function textPart(text: string, position: number, bytes: number): TextPart {
  const rest = text.slice(position, position + bytes);
  const { read } = new TextEncoder().encodeInto(rest, new Uint8Array(Math.max(0, bytes)));
  if (position + read >= text.length) return { text: rest };
  const lineEnd = rest.lastIndexOf("\n", read - 1) + 1;
  const length = lineEnd > read / 2 ? lineEnd : read;
  return { text: rest.slice(0, length), next: position + length };
}

/** How many characters of a text have so many bytes, as far as they are alike. */
export function lengthWithin(text: string, bytes: number): number {
  const size = new TextEncoder().encode(text).length;
  return size <= bytes ? text.length : Math.floor((bytes / size) * text.length);
}
