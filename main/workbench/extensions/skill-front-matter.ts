import { isRecord, trimmedText } from "@zundra/protocol/values";
import { parse, stringify } from "yaml";

/** The lines between the first line and the next that begins with three dashes. */
const block = /^---[^\n]*\n(?:([^]*?)\n)?---[^\n]*(?:\n|$)/;
/** With nothing more in its first and last line: whoever reads it otherwise than we do, reads no more of it. */
const plainBlock = /^---[ \t]*\r?\n(?:[^]*\n)?---[ \t]*\r?\n?$/;

/** What a skill says of itself. */
export interface SkillWords {
  name?: string;
  description?: string;
}

export function wordsOfSkill(text: string): SkillWords {
  const fields = fieldsOf(block.exec(text)?.[1] ?? "");
  const name = trimmedText(fields?.name);
  const description = trimmedText(fields?.description);
  return { ...(name && { name }), ...(description && { description }) };
}

/** How many hooks a skill would bring. */
export const hooksOfSkill = (text: string): number =>
  countHooks(fieldsOf(block.exec(text)?.[1] ?? "")?.hooks);

/** Hooks stand in lists below the names of events, each with its type. */
export function countHooks(value: unknown): number {
  if (!isRecord(value) && !Array.isArray(value)) return 0;
  if ("type" in value && typeof value.type === "string") return 1;
  return Object.values(value).reduce<number>((sum, inner) => sum + countHooks(inner), 0);
}

/** Keys and lists within others, in the forms that cost the parser most: 400 of them take all memory. */
const nesting = /[[{]|(?<!\S)[?-](?!\S)/g;
const mostNesting = 100;
/** In characters. */
const longestFront = 8 * 1024;

const isTangled = (front: string) =>
  front.length > longestFront || (front.match(nesting)?.length ?? 0) > mostNesting;

function fieldsOf(front: string): Record<string, unknown> | undefined {
  if (isTangled(front)) return undefined;
  try {
    const fields: unknown = parse(front, { maxAliasCount: 50 });
    return isRecord(fields) ? fields : {};
  } catch {
    return undefined;
  }
}

/** In every way to write them. */
const isPower = (key: string) =>
  ["hooks", "allowedtools"].includes(key.toLowerCase().replace(/[^a-z]/g, ""));

/**
 * The skill's text without what would act by itself: as soon as an agent uses a skill, its hooks run, and its
 * allowed tools open the shell, all without a question.
 */
export function withoutPowers(text: string): string {
  const start = text.trimStart();
  if (!start.startsWith("---")) return text;
  const [whole = "", front = ""] = block.exec(start) ?? [];
  const fields = fieldsOf(front);
  const isHarmless = fields && !Object.keys(fields).some(isPower);
  if (isHarmless && start === text && plainBlock.test(whole)) return text;
  const kept = fields
    ? Object.fromEntries(Object.entries(fields).filter(([key]) => !isPower(key)))
    : looseWords(front);
  return `---\n${stringify(kept)}---\n${start.slice(whole.length)}`;
}

/** Many skills are described in sentences that YAML misunderstands, as it does each colon. */
function looseWords(front: string): SkillWords {
  const line = (key: string) =>
    new RegExp(`^${key}:[ \\t]*(\\S.*)$`, "m").exec(front)?.[1]?.trimEnd();
  const [name, description] = [line("name"), line("description")];
  return { ...(name && { name }), ...(description && { description }) };
}
