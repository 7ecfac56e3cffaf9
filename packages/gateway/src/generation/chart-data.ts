import { isRecord } from "@zundra/protocol/values";
import { MediaInputError } from "../media-input-error.ts";

type Fields = Record<string, unknown>;

const missing = new Set(["", "-", "–", "—", "n/a", "na", "null", "none"]);

/** A figure, also where it was written as "1,200", "$3.50" or "12 %". Fails for other texts. */
export function figureOf(value: unknown): number | null {
  if (typeof value === "number") return value;
  const text = typeof value === "string" ? value.trim().toLowerCase() : "";
  if (missing.has(text)) return null;
  const digits = text.replace(/[\p{Sc}%\s'’_]/gu, "").replace("−", "-");
  const figure = Number(plain(digits));
  if (digits === "" || Number.isNaN(figure)) {
    throw new MediaInputError(
      "The data of a chart must be numbers. Write 1200 for 1.2k, and what is counted as `unit`.",
    );
  }
  return figure;
}

/** Without the marks between thousands, and with a point before the fraction. */
function plain(digits: string): string {
  if (/^[-+]?\d{1,3}(?:,\d{3})+(?:\.\d+)?$/.test(digits)) return digits.replaceAll(",", "");
  if (/^[-+]?\d{1,3}(?:\.\d{3})+,\d+$/.test(digits)) {
    return digits.replaceAll(".", "").replace(",", ".");
  }
  return digits.replace(/^([-+]?\d+),(\d+)$/, "$1.$2");
}

/** One entry of a dataset: a figure, the two ends of a bar, or a point. */
export function entryOf(value: unknown, hasFigures: boolean): unknown {
  if (Array.isArray(value)) return value.map(figureOf);
  if (!isRecord(value)) return figureOf(value);
  const { x, y, r } = value;
  return {
    ...value,
    // Elsewhere it can be a name or a date.
    ...(x !== undefined && { x: hasFigures ? figureOf(x) : x }),
    ...(y !== undefined &&
      typeof y !== "number" && { y: hasFigures ? figureOf(y) : figureOrName(y) }),
    ...(r !== undefined && { r: figureOf(r) }),
  };
}

/** The names of bars that lie stand on this side. */
function figureOrName(value: unknown): unknown {
  try {
    return figureOf(value);
  } catch {
    return value;
  }
}

const isFunctionText = (value: unknown) =>
  typeof value === "string" && /^\s*(?:function\b|\(?[\w\s,{}]*\)?\s*=>)/.test(value);

/** Options without what would have to be a function: a text in its place takes the labels off an axis. */
export function withoutFunctions(options: Fields): Fields {
  return Object.fromEntries(
    Object.entries(options).flatMap(([name, value]) => {
      if (/^callbacks?$/.test(name) || isFunctionText(value)) return [];
      return [[name, isRecord(value) ? withoutFunctions(value) : value]];
    }),
  );
}
