import type { Customization } from "@zundra/protocol/records/extensions";
import { isRecord, trimmedText } from "@zundra/protocol/values";
import { parse } from "yaml";

/** Under it the program hears of what the engine does. */
const ownHook = "zundra-session-lifecycle";
const largestText = 512 * 1024;

const frontMatter = /^---\r?\n([^]*?)\r?\n---(?:\r?\n|$)/;

type Fields = Readonly<Record<string, unknown>>;

/** Refuses, with a sentence, what the engine would not understand. */
export function checkCustomization({ kind, name, content }: Customization): void {
  const isText = typeof content === "string" && content.trim() !== "";
  if (!isText || Buffer.byteLength(content) > largestText) {
    throw new Error("Enter a customization within 512 KB.");
  }
  if (kind === "hooks") checkHooks(JSON.parse(content));
  else if (kind === "agents") checkAgent(name, fieldsOf(content));
  else checkRule(fieldsOf(content));
}

function checkHooks(hooks: unknown): void {
  if (!isRecord(hooks)) throw new Error("Hooks must be a JSON object.");
  if (Object.hasOwn(hooks, ownHook)) throw new Error("This hook name is reserved for Zundra.");
  if (!Object.values(hooks).every(isRecord)) {
    throw new Error("Each named hook must be an object.");
  }
}

function fieldsOf(content: string): Fields {
  const front = frontMatter.exec(content)?.[1];
  if (front === undefined) {
    throw new Error(
      "Use Markdown with YAML frontmatter, including the opening and closing --- lines.",
    );
  }
  const fields = parseFields(front);
  if (!isRecord(fields)) throw new Error("The YAML frontmatter must be an object.");
  return fields;
}

function parseFields(front: string): unknown {
  try {
    return parse(front, { maxAliasCount: 50 });
  } catch (error) {
    throw new Error("The YAML frontmatter is invalid.", { cause: error });
  }
}

const isMissingOr = (value: unknown, ...allowed: unknown[]) =>
  value === undefined || allowed.includes(value);

const isToolName = (tool: unknown) => typeof tool === "string" && /^[\w:-]+$/.test(tool);

function checkAgent(ownName: string, fields: Fields): void {
  const { name, description, model, mainAgent, subagent, tools } = fields;
  if (name !== ownName || !trimmedText(description)) {
    throw new Error("Set a matching agent name and a non-empty description.");
  }
  if (!isMissingOr(model, "inherit", "flash", "pro")) {
    throw new Error("Use inherit, flash or pro for a custom agent model.");
  }
  if (![mainAgent, subagent].every((flag) => isMissingOr(flag, true, false))) {
    throw new Error("Agent activation flags must be booleans.");
  }
  if (tools !== undefined && !(Array.isArray(tools) && tools.every(isToolName))) {
    throw new Error("Agent tools must be an array of tool names.");
  }
}

function checkRule({ trigger, description, globs, glob }: Fields): void {
  if (!["always_on", "model_decision", "glob", "manual"].includes(String(trigger))) {
    throw new Error("Choose a supported rule trigger.");
  }
  if (trigger === "model_decision" && !trimmedText(description)) {
    throw new Error("A model-decision rule needs a description.");
  }
  const hasGlob = [globs, glob].some((value) =>
    Array.isArray(value) ? value.length > 0 : Boolean(trimmedText(value)),
  );
  if (trigger === "glob" && !hasGlob) {
    throw new Error("A file-scoped rule needs a glob pattern.");
  }
}

/** Whether a chat can be led by the agent. */
export function isMainAgent(content: string): boolean {
  try {
    return fieldsOf(content).mainAgent !== false;
  } catch {
    return false;
  }
}
