import { contextReferenceSchema } from "./records/attachment.ts";
import type { ContextReference } from "./records/attachment.ts";
import { isRecord } from "./values.ts";

const kindSchema = contextReferenceSchema.shape.kind;
const maxTextLength = 8192;
export const maxReferencedLine = 1_000_000;

const isShortText = (value: unknown) => typeof value === "string" && value.length <= maxTextLength;

const isToken = (value: unknown) => isShortText(value) && /^@[^\r\n\0]*$/.test(String(value));

function isLineRange(start: unknown, end: unknown): boolean {
  return (
    Number.isSafeInteger(start) &&
    Number.isSafeInteger(end) &&
    1 <= Number(start) &&
    Number(start) <= Number(end) &&
    Number(end) <= maxReferencedLine
  );
}

/** Takes from `value` what a reference may hold; throws with a plain sentence when it is none. */
export function validateContextReference(value: unknown): ContextReference {
  if (!isRecord(value) || !kindSchema.safeParse(value.kind).success || !isToken(value.token)) {
    throw new Error("Invalid context reference.");
  }
  const { kind, token, sourceId, startLine, endLine } = value as unknown as ContextReference;
  if (sourceId !== undefined && !isShortText(sourceId)) throw new Error("Invalid context source.");
  const hasLines = startLine !== undefined || endLine !== undefined;
  if (hasLines && !isLineRange(startLine, endLine)) throw new Error("Invalid file line range.");
  return { kind, token, ...(sourceId && { sourceId }), ...(hasLines && { startLine, endLine }) };
}
