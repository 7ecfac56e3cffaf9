import type { Translate } from "@zundra/localization/strings";
import { isGroundingRedirectHost } from "@zundra/protocol/addresses";
import { isRecord, textStart } from "@zundra/protocol/values";
import { rememberedByText } from "../../facts/tools/remembered.ts";
import { parseJson, toolDisplayName } from "../../facts/tools/tool-call.ts";
import { withVisibleMarks } from "../../facts/visible-marks.ts";

type Fields = Record<string, unknown>;

/** One value of a nested record, with the way to it as its label. */
export interface ValueRow {
  label: string;
  value: string;
}

/** Keys are written `callId`, `call_id` or `call-id`: each gap is one character or none. */
const keys = (...names: string[]) => names.join("|").replaceAll(" ", ".?");

const wholeSecretKeys = keys(
  "id",
  "call id",
  "request id",
  "trajectory id",
  "parent id",
  "data",
  "blob",
  "bytes",
  "grounding url",
);
const secretKeyParts = keys(
  "signature",
  "encrypted",
  "thought",
  "replay",
  "api key",
  "access token",
  "refresh token",
  "authorization",
  "credential",
);
/** Secrets, and what only machines can read. */
const secretKeyPattern = new RegExp(`^(?:${wholeSecretKeys})$|${secretKeyParts}`, "i");

/** How a tool should work, as opposed to what it should do. */
const tuningKeys = keys(
  "wait ms before async",
  "is daemon",
  "safe to auto run",
  "empty file",
  "allow multiple",
  "complexity",
  "tool summary",
  "case insensitive",
  "is regex",
  "match per line",
  "start line",
  "end line",
  "byte offset",
  "limit",
  "offset",
  "cursor",
  "timeout",
  "dangerously disable sandbox",
  "diff block",
  "content offset",
);
const ignoredArgPattern = new RegExp(`^(?:${tuningKeys})$`, "i");

const suggestionKeys = [
  "searchSuggestions",
  "relatedSearches",
  "search_suggestions",
  "searchEntryPoint",
];

/** A search result without the further searches that the service would like to see. */
export function stripSearchSuggestions(record: Fields): Fields {
  if (!suggestionKeys.some((key) => Object.hasOwn(record, key))) return record;
  return Object.fromEntries(
    Object.entries(record).filter(([key]) => !suggestionKeys.includes(key)),
  );
}

const maxLength = 4000;
/** Links make a text shorter when they are replaced; more than this isn't read for it. */
const maxReadLength = 16 * maxLength;

/** A value as text, in which a link that only leads to a search result's source is a "Source". */
export function valueText(value: unknown): string {
  const text = isScalar(value) ? String(value).slice(0, maxReadLength) : "";
  const shown = text.replace(/https?:\/\/[^\s<>"')\]]+/gi, (address) =>
    isGroundingRedirectHost(address) ? "Source" : address,
  );
  return withVisibleMarks(textStart(shown, maxLength));
}

type Scalar = string | number | boolean;
export const isScalar = (value: unknown): value is Scalar =>
  typeof value === "string" || typeof value === "number" || typeof value === "boolean";

function scalarText(value: Scalar, t: Translate): string {
  return typeof value === "boolean" ? t(value ? "common.yes" : "common.no") : valueText(value);
}

/** The plain values of a record, without what lies deeper. */
export function fieldRows(record: Fields, t: Translate): ValueRow[] {
  return Object.entries(stripSearchSuggestions(record))
    .filter((entry): entry is [string, Scalar] => isScalar(entry[1]))
    .filter(([key]) => !secretKeyPattern.test(key))
    .slice(0, 20)
    .map(([key, value]) => ({ label: toolDisplayName(key), value: scalarText(value, t) }));
}

const maxDepth = 5;
const maxElements = 30;

const isShownKey = rememberedByText(
  (key) => !secretKeyPattern.test(key) && !ignoredArgPattern.test(key),
);

/** Nested arguments as labelled rows, without secrets, ids and tuning: the first `count` of them. */
export function valueRows(value: unknown, t: Translate, count = Infinity): ValueRow[] {
  const rows: ValueRow[] = [];
  for (const row of rowsOf(value, t, [])) {
    if (rows.push(row) === count) break;
  }
  return rows;
}

function* rowsOf(value: unknown, t: Translate, path: readonly string[]): Generator<ValueRow> {
  if (path.length > maxDepth) return;
  if (typeof value === "string") {
    const text = value.trim();
    const parsed = parseJson(text, "[{");
    if (parsed !== undefined) yield* rowsOf(parsed, t, path);
    else if (text) yield row(path, valueText(text));
  } else if (isScalar(value)) {
    yield row(path, scalarText(value, t));
  } else if (Array.isArray(value)) {
    if (value.every(isScalar)) {
      if (value.length > 0) yield row(path, valueText(value.join("\n")));
      return;
    }
    for (const [index, element] of value.slice(0, maxElements).entries()) {
      yield* rowsOf(element, t, [...path, String(index + 1)]);
    }
  } else if (isRecord(value)) {
    for (const [key, inner] of Object.entries(value)) {
      if (isShownKey(key)) yield* rowsOf(inner, t, [...path, key]);
    }
  }
}

const row = (path: readonly string[], value: string): ValueRow => ({
  label: path.map(toolDisplayName).join(" · "),
  value,
});
