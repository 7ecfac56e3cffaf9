import { firstText, isRecord } from "../values.ts";

/** Which part was looked at. */
export type Coverage = {
  startSeconds: number | undefined;
  endSeconds: number | undefined;
  /** "B2:D9", or the names of sheets. */
  range: string | undefined;
};

/** A file or page that a model looked at for an agent. */
export type LookedAt = {
  /** Its path or address. */
  source: string;
  title: string;
  coverage: Coverage | undefined;
  thumbnailUrl: string | undefined;
  /** Only part of it was told. */
  truncated: boolean | undefined;
  /** Why it couldn't be read. */
  error: { code: string; message: string } | undefined;
};

type Fields = Record<string, unknown>;

const seconds = (value: unknown) =>
  value != null && Number.isFinite(Number(value)) ? Number(value) : undefined;

function coverageOf(given: unknown): Coverage | undefined {
  if (!isRecord(given)) return undefined;
  const { startSeconds, endSeconds, sheets, range } = given;
  const names = Array.isArray(sheets) ? sheets.join(", ") : "";
  return {
    startSeconds: seconds(startSeconds),
    endSeconds: seconds(endSeconds),
    range: [names, firstText([range])].filter(Boolean).join(" · ") || undefined,
  };
}

function errorOf(error: unknown): LookedAt["error"] {
  if (!error) return undefined;
  const { code, message } = isRecord(error) ? error : { code: "", message: error };
  return { code: firstText([code]), message: firstText([message]) };
}

/** Something that was looked at, also where others have told of it, who have names of their own for some facts. */
export function lookedAtOf(entry: Fields): LookedAt {
  return {
    source: firstText([entry.source, entry.url, entry.path]),
    title: firstText([entry.title, entry.label]),
    coverage: coverageOf(entry.coverage),
    thumbnailUrl: firstText([entry.thumbnailUrl]) || undefined,
    truncated: entry.truncated === true || undefined,
    error: errorOf(entry.error),
  };
}
