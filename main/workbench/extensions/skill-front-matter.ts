import { isRecord, trimmedText } from "@zundra/protocol/values";
import { parse } from "yaml";

/** The lines between the first line and the next that begins with three dashes. */
const block = /^---[^\n]*\n(?:([^]*?)\n)?---[^\n]*(?:\n|$)/;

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
    // A value that contains itself can't be written down again.
    const fields: unknown = JSON.parse(
      JSON.stringify(parse(front, { merge: true, maxAliasCount: 50 })),
    );
    return isRecord(fields) ? fields : {};
  } catch {
    return undefined;
  }
}

/** In every way to write them. Where a key isn't a plain word, other readers may find another one in it. */
const isHarmless = (key: string) =>
  /^[\w-]+$/.test(key) &&
  !["hooks", "allowedtools"].includes(key.toLowerCase().replace(/[^a-z]/g, ""));

/**
 * The skill's text without what would act by itself: as soon as an agent uses a skill, its hooks run, and its
 * allowed tools open the shell, all without a question. What it says of itself is written anew, each value on one
 * line, since agents read YAML otherwise than we do. With `name` it gets another one.
 */
export function withoutPowers(text: string, name?: string): string {
  const start = text.trimStart();
  if (!start.startsWith("---") && name === undefined) return text;
  const [whole = "", front = ""] = block.exec(start) ?? [];
  const lines = Object.entries({ ...(fieldsOf(front) ?? looseWords(front)), ...(name && { name }) })
    .filter(([key]) => isHarmless(key))
    .map(([key, value]) => `${key}: ${JSON.stringify(value)}`);
  return `---\n${lines.join("\n") || "{}"}\n---\n${start.slice(whole.length)}`;
}

/** Many skills are described in sentences that YAML misunderstands, as it does each colon. */
function looseWords(front: string): SkillWords {
  const line = (key: string) =>
    new RegExp(`^${key}:[ \\t]*(\\S.*)$`, "m").exec(front)?.[1]?.trimEnd();
  const [name, description] = [line("name"), line("description")];
  return { ...(name && { name }), ...(description && { description }) };
}
