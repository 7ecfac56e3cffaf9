import { isRecord } from "@zundra/protocol/values";

/** An option of a question as it is shown. */
export interface ParsedOption {
  title: string;
  description?: string;
  recommended: boolean;
}

const mark = String.raw`\(\s*recommended\s*\)|\[\s*recommended\s*\]|（\s*推荐\s*）|【\s*推荐\s*】`;
const leadingMark = new RegExp(String.raw`^(?:${mark}|recommended\s*[:\-–—])`, "i");
const trailingMark = new RegExp(`(?:${mark})$`, "i");

/**
 * Agents put everything into the label: "(Recommended) Fast path — skips the validation". Here it
 * falls apart into what stands in the row, below it and beside it.
 */
export function parseOptionLabel(option: unknown): ParsedOption {
  const given = isRecord(option) ? option : { label: option };
  const label = typeof given.label === "string" ? given.label.trim() : "";
  const unmarked = leadingMark.test(label)
    ? label.replace(leadingMark, "").trim()
    : label.replace(trailingMark, "").trim();
  const recommended = unmarked !== label || given.recommended === true;

  const { description } = given;
  if (typeof description === "string" && description.trim()) {
    return { title: unmarked, description: description.trim(), recommended };
  }
  return { ...splitLabel(unmarked), recommended };
}

type Split = Omit<ParsedOption, "recommended">;

function splitLabel(label: string): Split {
  return (
    splitAtColon(label, /^([^：\n\r]{2,56})：\s*([^\s][^\n\r]{3,})$/) ??
    splitAtColon(label, /^([^:：\n\r]{2,56}):\s+([^\s][^\n\r]{5,})$/) ??
    splitAtDash(label) ??
    splitAtParentheses(label, "（", "）", 4) ??
    splitAtParentheses(label, "(", ")", 6) ?? { title: label }
  );
}

function splitAtColon(label: string, pattern: RegExp): Split | undefined {
  const [, title = "", description] = pattern.exec(label) ?? [];
  return title.trim() && description ? { title: title.trim(), description } : undefined;
}

function splitAtDash(label: string): Split | undefined {
  if (/[\n\r]/.test(label)) return undefined;
  for (const { 0: dash, index } of label.matchAll(/(?<=\s)(?:—|–|--?)(?=\s)/g)) {
    const title = label.slice(0, index).trim();
    const description = label.slice(index + dash.length).trim();
    if (title.length > 56 || description.length < 6) return undefined;
    if (title.length >= 2) return { title, description };
  }
  return undefined;
}

function splitAtParentheses(
  label: string,
  opening: string,
  closing: string,
  minimumLength: number,
): Split | undefined {
  const start = label.search(/[(（]/);
  const title = label.slice(0, Math.max(start, 0)).trim();
  if (!title || label[start] !== opening || !label.endsWith(closing)) return undefined;
  const description = label.slice(start + 1, -1);
  const isNested = description.includes(opening) || description.includes(closing);
  const isLongEnough = description.length >= minimumLength;
  return isNested || !isLongEnough ? undefined : { title, description: description.trim() };
}
