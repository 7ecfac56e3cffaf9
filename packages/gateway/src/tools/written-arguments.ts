import { isRecord } from "@zundra/protocol/values";
import type { JsonSchema } from "./definition.ts";

const snakeCase = (name: string) => name.replace(/[A-Z]/g, (letter) => `_${letter.toLowerCase()}`);

/**
 * A value in the form that its schema asks for, where a model has only written it in another way: "4" for 4, one text
 * for a list of one, `fileId` for `file_id`. Anything else stays, and is refused by the check that follows.
 */
export function asAsked(value: unknown, schema: JsonSchema): unknown {
  switch (schema.type) {
    case "array":
      return listAsAsked(value, schema);
    case "object":
      return recordAsAsked(parsed(value, "{"), schema);
    case "string":
      return typeof value === "number" ? String(value) : withCaseOf(value, schema);
    case "number":
    case "integer":
      return isNumberText(value) ? Number(value) : value;
    case "boolean":
      return value === "true" || value === "false" ? value === "true" : value;
    default:
      return value;
  }
}

const isNumberText = (value: unknown): value is string =>
  typeof value === "string" && value.trim() !== "" && Number.isFinite(Number(value));

/** "900" or "1,200" */
const isFigure = (text: string) => isNumberText(text.replace(/,(?=\d{3}(?!\d))/g, ""));

/** JSON that was given as a text. */
function parsed(value: unknown, start: string): unknown {
  if (typeof value !== "string" || !value.trimStart().startsWith(start)) return value;
  try {
    return JSON.parse(value);
  } catch {
    return value;
  }
}

function listAsAsked(given: unknown, { items }: JsonSchema): unknown {
  const value = parsed(given, "[");
  // A table that isn't written as lists could be meant in many ways, so it is refused.
  if (isRecord(items) && items.type === "array") return value;
  const list = typeof value === "string" ? writtenEntries(value) : value;
  return Array.isArray(list) && isRecord(items) ? list.map((entry) => asAsked(entry, items)) : list;
}

/** What a text lists: addresses, paths and figures. Anything else may hold commas of its own. */
export function writtenEntries(text: string): string[] {
  // In "1,200, 900" one comma is no border.
  const figures = text.split(/,\s/.test(text) ? /,\s+/ : ",");
  if (figures.length > 1 && figures.every(isFigure)) return figures;
  return (
    text
      // Begun anew at each blank, a megabyte of them would take minutes.
      .split(/\n+|(?<![\s,])[\s,]+(?=https?:\/\/)|,\s*(?=\/|[A-Za-z]:\\)/)
      .map((entry) => entry.trim())
      .filter(Boolean)
  );
}

function recordAsAsked(value: unknown, { properties }: JsonSchema): unknown {
  if (!isRecord(value) || !properties) return value;
  return Object.fromEntries(
    Object.entries(value).map(([name, part]) => {
      const isOther =
        !Object.hasOwn(properties, name) && Object.hasOwn(properties, snakeCase(name));
      const known = isOther && value[snakeCase(name)] === undefined ? snakeCase(name) : name;
      const schema = Object.hasOwn(properties, known) ? properties[known] : undefined;
      return [known, schema ? asAsked(part, schema) : part];
    }),
  );
}

/** "Landscape" for "landscape". */
function withCaseOf(value: unknown, schema: JsonSchema): unknown {
  const choices = Array.isArray(schema.enum) ? (schema.enum as unknown[]) : [];
  if (typeof value !== "string" || choices.includes(value)) return value;
  const wanted = value.trim().toLowerCase();
  return choices.find((one) => typeof one === "string" && one.toLowerCase() === wanted) ?? value;
}
