import { structuredContentOf } from "@zundra/protocol/tool-results";
import { isRecord } from "@zundra/protocol/values";
import { parseJson } from "../../facts/tools/tool-call.ts";
import type { ToolActivityItem } from "./activity-records.ts";

type Fields = Record<string, unknown>;

/** The texts in a list of content parts. */
export function partTexts(parts: unknown, types: readonly string[] = ["text"]): string[] {
  if (!Array.isArray(parts)) return [];
  return parts
    .filter(isRecord)
    .filter(({ type, text }) => types.includes(String(type)) && typeof text === "string")
    .map(({ text }) => text as string);
}

/** What a tool printed. */
export function outputText({ result }: ToolActivityItem): string {
  if (typeof result === "string") return result;
  if (!isRecord(result)) return "";
  const texts = partTexts(result.content);
  if (texts.length > 0) return texts.join("\n");
  return typeof result.output === "string" ? result.output : "";
}

/** The data of a result: its own structured part, or the record that its only text spells out. */
export function structuredResultOf(value: unknown): Fields | null {
  if (typeof value === "string") return recordOf(parseJson(value, "{"));
  if (!isRecord(value)) return null;
  const structured = structuredContentOf(value);
  if (structured) return structured;
  const texts = partTexts(value.content);
  const text = texts.length === 1 ? texts[0] : undefined;
  return text?.startsWith("{") ? recordOf(parseJson(text, "{")) : value;
}

const recordOf = (value: unknown) => (isRecord(value) ? value : null);

/** What our own tool service answered to a call, as it told us or as the agent passed it on. */
export function serviceResultOf({ mediaResult, result }: ToolActivityItem): Fields {
  return recordOf(mediaResult ?? structuredContentOf(result)) ?? {};
}

const blankLines = String.raw`(?:\s*\n)?`;
const timeHeader = new RegExp(`^(?:(?:Created|Completed) At:.*(?:\\n|$)${blankLines})+`, "i");
const fileHeader = new RegExp(
  `^${blankLines}(?:(?:File Path|Total Lines|Total Bytes):.*(?:\\n|$)${blankLines})*` +
    "(?:Showing lines \\d+ ?(?:to|[-–—]) ?\\d+.*(?:\\n|$))?",
);
const fileFooter = "The above content does not show the entire file";

/** Some tools begin their output with when it was made. */
export function stripCreatedAtHeader(text: string): string {
  return text.replace(timeHeader, "");
}

/** What stands in a file that was read, without what the tool says of it and its line numbers. */
export function stripReadFileHeader(text: string): string {
  const body = stripCreatedAtHeader(text).replace(fileHeader, "");
  const lines = body.trimEnd().split("\n");
  if (!lines.at(-1)?.startsWith(fileFooter)) return withoutLineNumbers(body);
  return withoutLineNumbers(lines.slice(0, -1).join("\n"));
}

function withoutLineNumbers(text: string): string {
  const lines = text.split("\n");
  const isNumbered = lines.every((line) => line === "" || /^\d+: /.test(line));
  return isNumbered ? lines.map((line) => line.replace(/^\d+: /, "")).join("\n") : text;
}

const savedNotices = [
  /^Generated \d-host AI Podcast [^]*? saved to /,
  /^Interactive (?:dashboard|Chart\.js chart)[^]*rendered and saved to/,
  /^(?:Image|Chart|Podcast|Audio) saved to (?:\/|\\\\|[A-Za-z]:[\\/])[^]*\. Source: /,
  /^Read \d+ of \d+ images into the current model context\.$/,
];

/** Whether a text only tells the agent where something was put that the user sees anyway. */
export function isSavedNotice(text: string): boolean {
  const notice = stripCreatedAtHeader(text).trim();
  return savedNotices.some((pattern) => pattern.test(notice));
}
