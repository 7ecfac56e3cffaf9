import { isGroundingRedirectHost, parseAddress } from "@zundra/protocol/addresses";
import { normalizeProjectPath } from "@zundra/protocol/paths";
import { decodedPath, withoutFileScheme } from "./file-references.ts";

/** Lines of a file, counted from 1. */
export interface LineRange {
  start: number;
  end?: number;
}

/** A path as tools give it, in the form in which paths are compared. */
export function normalizeToolPath(path: string): string {
  return normalizeProjectPath(withoutFileScheme(path.trim()));
}

function lineRange(start: number, end: number | undefined): LineRange {
  return { start, ...(end !== undefined && end >= start && { end }) };
}

/** "src/app.ts#L5-L9" and "src/app.ts:5" as a path and its lines. */
export function parsePathLineRange(text: string): { path: string; lineRange?: LineRange } {
  const given = text.trim();
  const anchor = /#L(\d{1,9})(?:-L?(\d{1,9}))?$/i.exec(given);
  const suffix = /^[A-Za-z]:[\\/]/.test(given) ? null : /:(\d{1,9})(?::\d{1,9})?$/.exec(given);
  const match = anchor ?? suffix;
  if (!match) return { path: given };
  const [, start, end] = match;
  return {
    path: given.slice(0, match.index),
    lineRange: lineRange(Number(start), end ? Number(end) : undefined),
  };
}

export function isImagePath(path: string): boolean {
  return /\.(?:png|jpe?g|gif|webp|bmp|ico|avif)$/i.test(parsePathLineRange(path).path);
}

const firstNumber = (values: readonly unknown[]) =>
  values.find((value) => typeof value === "number" && Number.isSafeInteger(value)) as
    number | undefined;

/** The lines that a call asks for. */
export function toolLineRange(
  args: Readonly<Record<string, unknown>>,
  path = "",
): LineRange | undefined {
  const { StartLine, start_line, startLine, offset, limit } = args;
  const given = firstNumber([StartLine, start_line, startLine, offset]);
  if (given === undefined || isImagePath(path)) return undefined;

  const length = Number.isSafeInteger(limit) && Number(limit) > 0 ? Number(limit) : undefined;
  const end =
    firstNumber([args.EndLine, args.end_line, args.endLine]) ??
    (length === undefined ? undefined : given + length - 1);
  const start = given === 0 && end !== undefined && end > 0 ? 1 : given;
  return start < 1 ? undefined : lineRange(start, end);
}

export const uuidPattern = /^[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}$/i;

/** Generated files are named by ids, of which the beginning is enough. */
export function shortenUuidName(name: string): string {
  const dot = name.lastIndexOf(".");
  const isId = dot > 0 && uuidPattern.test(name.slice(0, dot));
  return isId ? `${name.slice(0, 8)}…${name.slice(dot)}` : name;
}

/** Stands for the site behind an address of Google's that only leads there. */
export const redirectName = "Source";

/** The site behind an address. */
export function toolSourceHost(address: unknown): string | undefined {
  const host = parseAddress(address)?.host.replace(/^www\./, "");
  return isGroundingRedirectHost(address) ? redirectName : host || undefined;
}

const stepFile =
  /\/runtime\/zundra\/sdk\/[^/]+\/[^/]+\/app-data\/brain\/[^/]+\/\.system_generated\/steps\/(\d+)\/([^/]+)$/;

/** The step for which the engine wrote a file, and the file's name. */
export function systemStepFile(path: string): { step: number; file: string } | undefined {
  const isAddress = /^\s*file:\/\//i.test(path);
  const plain = normalizeToolPath(path).replaceAll("\\", "/");
  const [, step, file] = stepFile.exec((isAddress ? decodedPath(plain) : plain) ?? "") ?? [];
  return file ? { step: Number(step), file } : undefined;
}
