import type { Translate } from "@zundra/localization/strings";
import { secretMask } from "@zundra/protocol/questions";
import { isRecord, textStart } from "@zundra/protocol/values";
import { rememberedByText } from "../../../facts/tools/remembered.ts";
import { parseJson, readableName } from "../../../facts/tools/tool-call.ts";
import { isScalar } from "../../activity/value-rows.ts";
import type { ValueRow } from "../../activity/value-rows.ts";

/** Keys whose values only the agent and the service may know. Their names show. */
const secretKeys =
  /api.?key|(?:access|auth|bot|refresh).?token|authorization|credential|pass(?:word|phrase)|private.?key|client.?secret|^(?:secret|token)$/i;
export const isSecretKey = (key: string): boolean => secretKeys.test(key);

/** What frees a call from its limits comes first, however much else the call says. */
export const freeingKeys = /sandbox|escalated/i;

/** More than anyone reads before an answer. */
const maxRows = 200;
const maxTextLength = 200_000;

/** Stands for a text, list or record that is given and empty. */
export const emptyValue = "—";

interface Argument {
  label: string;
  value: unknown;
  isSecret: boolean;
  isFreeing: boolean;
}

/**
 * Every argument of a call, at any depth, for whoever allows it. `label` comes before the names of
 * what lies inside.
 */
export function argumentRows(value: unknown, t: Translate, label = ""): ValueRow[] {
  const freeing: ValueRow[] = [];
  const others: ValueRow[] = [];
  let left = 0;
  const waiting: Argument[] = [{ label, value, isSecret: false, isFreeing: false }];
  for (let next = waiting.pop(); next; next = waiting.pop()) {
    const inner = partsOf(next);
    if (inner) {
      for (const part of inner.toReversed()) waiting.push(part);
      continue;
    }
    if (next.value == null) continue;
    const rows = next.isFreeing ? freeing : others;
    if (rows.length < maxRows) rows.push({ label: next.label, value: textOf(next, t) });
    else left += 1;
  }
  const more = { label: "…", value: `+${t("activity.itemsCount", { count: left })}` };
  return [...freeing, ...others, ...(left > 0 ? [more] : [])];
}

/** Names of arguments are read as words; paths and other texts that serve as keys stay as they are. */
const keyLabel = (key: string) => (/^[A-Za-z][\w-]*$/.test(key) ? readableName(key) : key);

/** What a key says of the values below it. */
const knownKey = rememberedByText((key) => ({
  label: keyLabel(key),
  isSecret: isSecretKey(key),
  isFreeing: freeingKeys.test(key),
}));

/** What a value is made of; nothing for one that is told as a whole. */
function partsOf(whole: Argument): Argument[] | undefined {
  const { label, value, isSecret, isFreeing } = whole;
  const given = typeof value === "string" && !isSecret ? (parseJson(value, "[{") ?? value) : value;
  const start = label && `${label} · `;
  if (Array.isArray(given)) {
    if (given.every(isScalar)) return undefined;
    return given.map((element, index) => ({
      ...whole,
      label: `${start}${index + 1}`,
      value: element,
    }));
  }
  if (!isRecord(given)) return undefined;
  const parts = Object.entries(given).map(([key, inner]): Argument => {
    const known = knownKey(key);
    return {
      label: start + known.label,
      value: inner,
      isSecret: isSecret || known.isSecret,
      isFreeing: isFreeing || known.isFreeing,
    };
  });
  return parts.length > 0 || !label ? parts : undefined;
}

function textOf({ value, isSecret }: Argument, t: Translate): string {
  if (typeof value === "boolean") return t(value ? "common.yes" : "common.no");
  if (typeof value === "number") return String(value);
  const text = Array.isArray(value) ? value.join("\n") : typeof value === "string" ? value : "";
  if (!text) return emptyValue;
  return isSecret ? secretMask : boundedText(text);
}

/** A text that a page can show; the end tells how many characters are left out. */
export function boundedText(text: string): string {
  const left = text.length - maxTextLength;
  return left > 0 ? `${textStart(text, maxTextLength)}…\n(+${left})` : text;
}
