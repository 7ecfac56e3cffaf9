import { isInFlightStatus } from "./item-status.ts";
import { isRecord } from "./values.ts";

/** What of a message decides the text that a reader sees. */
export interface MessageItem {
  type?: string | undefined;
  status?: string | undefined;
  text?: string | undefined;
  displayText?: string | undefined;
  content?: unknown;
}

/** The text of a message: of a user, of an agent, or of a tool; "" when it has none. */
export function activityText(item: MessageItem): string {
  const text = item.displayText ?? item.text ?? contentText(item.content);
  if (item.type === "userMessage") return text.trim();
  const answer = withoutToolDefinitions(text);
  if (item.type !== "agentMessage") return answer.trim();
  return stripGoalControlTokens(answer, isInFlightStatus(item.status)).trim();
}

/** The text parts of a message's content. */
export function contentText(content: unknown): string {
  if (typeof content === "string") return content;
  if (!Array.isArray(content)) return "";
  return content
    .filter(isRecord)
    .filter(
      ({ type, text }) => (type === "text" || type === "input_text") && typeof text === "string",
    )
    .map(({ text }) => text)
    .join("\n");
}

const goalMarkers = ["[GOAL_COMPLETE]", "[GOAL_CONTINUE]"] as const;

/**
 * Cuts the marks with which an agent tells whether a goal is reached, also one that is still
 * arriving.
 */
export function stripGoalControlTokens(text: string, streaming: boolean): string {
  // Most texts have none, which is told a lot sooner.
  const parts = text.includes("[") ? text.split(/\[GOAL_(?:COMPLETE|CONTINUE)\]/i) : [text];
  const pieces = parts.map((piece, index, { length }) => {
    const start = index === 0 ? piece : piece.replace(/^[ \t]+/, "");
    return index === length - 1 ? start : start.replace(/(?<![ \t])[ \t]+$/, "");
  });
  const shown = pieces.join("").replace(/\n{3,}/g, "\n\n");
  if (!streaming) return shown;

  const opened = /\[[a-z_]*$/i.exec(shown.slice(-goalMarkers[0].length))?.[0];
  const isMarker = opened && goalMarkers.some((marker) => marker.startsWith(opened.toUpperCase()));
  return isMarker ? shown.slice(0, -opened.length) : shown;
}

const announcement = "You can now use this tool.";

/** Cuts the definitions of tools that a model repeats from its instructions. */
export function withoutToolDefinitions(text: string): string {
  return withoutAnnouncedObjects(withoutFunctionBlocks(text));
}

/** Cuts `<function>{…}</function>`, with the announcement before it. */
function withoutFunctionBlocks(text: string): string {
  if (!text.includes("<function>")) return text;
  const edges = /(?:You can now use this tool\.\s*)?<function>\s*\{|\}\s*<\/function>\s*/g;
  let shown = "";
  let shownTo = 0;
  let opening: number | undefined;
  for (const { 0: edge, index } of text.matchAll(edges)) {
    if (!edge.startsWith("}")) {
      opening ??= index;
    } else if (opening !== undefined) {
      shown += text.slice(shownTo, opening);
      shownTo = index + edge.length;
      opening = undefined;
    }
  }
  return shown + text.slice(shownTo);
}

/** Cuts an announcement that is followed by the definition as one line of JSON. */
function withoutAnnouncedObjects(text: string): string {
  let shown = "";
  let shownTo = 0;
  let found = text.indexOf(announcement);
  while (found >= 0) {
    const start = skipBlanks(text, found + announcement.length);
    const end = objectEnd(text, start);
    if (isToolDefinition(text.slice(start, end))) {
      shown += text.slice(shownTo, found);
      shownTo = skipBlanks(text, end);
    }
    found = text.indexOf(announcement, end);
  }
  return shown + text.slice(shownTo);
}

function skipBlanks(text: string, from: number): number {
  const blanks = /\s*/y;
  blanks.lastIndex = from;
  blanks.test(text);
  return blanks.lastIndex;
}

/** Where the object that opens at `start` closes, or where its line ends. */
function objectEnd(text: string, start: number): number {
  if (text[start] !== "{") return start;
  let depth = 0;
  let quoted = false;
  for (let index = start; index < text.length; index++) {
    const character = text[index];
    if (character === "\n") return index;
    if (character === "\\") index++;
    else if (character === '"') quoted = !quoted;
    else if (!quoted && character === "{") depth++;
    else if (!quoted && character === "}" && --depth === 0) return index + 1;
  }
  return text.length;
}

function isToolDefinition(json: string): boolean {
  try {
    const value: unknown = JSON.parse(json);
    return isRecord(value) && isRecord(value.parameters);
  } catch {
    return false;
  }
}
