import * as z from "zod";
import { isRecord, textOf } from "@zundra/protocol/values";
import { MediaInputError } from "../interactions.ts";
import { type JsonSchema, mostBatchItems, type ToolDefinition } from "./definition.ts";
import { asAsked } from "./written-arguments.ts";

type Fields = Record<string, unknown>;

/** One name for what agents may give as one or as several. */
const plurals: readonly (readonly [one: string, several: string])[] = [
  ["path", "paths"],
  ["reference_path", "reference_paths"],
];

/** The arguments in the one form that the tools read; as a tool's schema has it, where that is given. */
export function canonicalToolArguments(raw: Fields, schema: JsonSchema = {}): Fields {
  const given = Object.fromEntries(Object.entries(raw).filter(([, value]) => value !== null));
  const args = asAsked(given, { ...schema, type: "object" }) as Fields;
  for (const [one, several] of plurals) {
    const { [one]: single, [several]: others } = args;
    if (typeof single !== "string") continue;
    delete args[one];
    const more: unknown[] = Array.isArray(others) ? others : [];
    args[several] = [...new Set(single === "" ? more : [single, ...more])];
  }
  return args;
}

/** What a tool doesn't know, by name. */
export const unknownArguments = ({ inputSchema }: ToolDefinition, args: Fields): string[] =>
  Object.keys(args).filter((name) => !Object.hasOwn(inputSchema.properties ?? {}, name));

const checks = new WeakMap<JsonSchema, z.ZodType>();

function checkOf(schema: JsonSchema): z.ZodType {
  const known = checks.get(schema);
  if (known) return known;
  const made = z.fromJSONSchema(schema as Parameters<typeof z.fromJSONSchema>[0]);
  checks.set(schema, made);
  return made;
}

/** Fails with a sentence for the agent that names what is wrong, but repeats nothing that it gave. */
export function validateToolArguments({ inputSchema }: ToolDefinition, args: Fields): void {
  const { error } = checkOf(inputSchema).safeParse(args);
  const issue = error?.issues[0];
  if (!issue) return;
  const place = issue.path
    .map((part) => (typeof part === "number" ? `[${part}]` : `.${String(part)}`))
    .join("")
    .replace(/^\./, "");
  throw new MediaInputError(`The argument ${place || "object"} is not valid. ${issue.message}.`);
}

/** Fails when an answer lacks a list that whoever shows it relies on. */
export function validateToolOutput({ name, outputSchema }: ToolDefinition, event: Fields): void {
  // The answers of a batch have their lists each for itself.
  if (Array.isArray(event.batchResults)) return;
  const missing = requiredLists(outputSchema).find((list) => !Array.isArray(event[list]));
  if (missing) throw new Error(`${name} answered without its ${missing}.`);
}

/** The lists that every answer of a tool has. */
export function requiredLists(schema: JsonSchema | undefined): readonly string[] {
  return Array.isArray(schema?.required) ? (schema.required as string[]) : [];
}

export interface BatchEntry {
  id: string;
  arguments: Fields;
}

/** The calls of a batch. Fails with a sentence for the agent. */
export function toolBatchEntries({ batch }: Fields): BatchEntry[] {
  if (!Array.isArray(batch) || batch.length === 0 || batch.length > mostBatchItems) {
    throw new MediaInputError(`Give 1 to ${mostBatchItems} batch items.`);
  }
  const entries = batch.map((entry: unknown): BatchEntry => {
    const { id, arguments: args } = isRecord(entry) ? entry : {};
    const isValid = typeof id === "string" && id.trim() !== "" && id.length <= 100;
    if (!isValid || !isRecord(args) || "batch" in args) {
      throw new MediaInputError("Each batch item needs an id and the arguments of a single call.");
    }
    return { id, arguments: args };
  });
  if (new Set(entries.map(({ id }) => id)).size < entries.length) {
    throw new MediaInputError("Each batch item needs an id of its own.");
  }
  return entries;
}

export interface BatchItemResult {
  id: string;
  payload: Fields;
}

/** All answers of a batch as one. It has failed only when nothing in it worked. */
export function batchToolResult(items: readonly BatchItemResult[], billing: string): Fields {
  const batchResults = items.map(({ id, payload }) => ({ id, ...payload }));
  const failed = items.filter(({ payload }) => payload.error !== undefined);
  const isPartial = items.some(({ payload }) => payload.partialFailure === true);
  const isPaid = items.some(({ payload }) => payload.source === "gemini");
  const [first] = items;
  return {
    source: isPaid ? "gemini" : textOf(first?.payload.source) || "local",
    ...(isPaid ? { billing } : first?.payload.billing ? { billing: first.payload.billing } : {}),
    batchResults,
    text: items.map(sectionOf).join("\n\n"),
    ...(failed.length > 0 && failed.length === items.length
      ? { error: sharedError(failed) }
      : (failed.length > 0 || isPartial) && { partialFailure: true }),
  };
}

function sectionOf({ id, payload }: BatchItemResult): string {
  const { text, error } = payload;
  const words = textOf(text) || (error === undefined ? "" : "This item failed.");
  return `## ${id}\n${words}`.trim();
}

/** What all of them failed of, where that is the same. */
function sharedError(failed: readonly BatchItemResult[]): unknown {
  const errors = failed.map(({ payload }) => payload.error);
  const isSame = new Set(errors.map((error) => JSON.stringify(error))).size === 1;
  return isSame ? errors[0] : { code: "batch-failed" };
}
