import { isRecord } from "@zundra/protocol/values";
import { isCount } from "./usage-counters.ts";
import { safeLabel } from "./usage-labels.ts";

/** How far something was read or counted: numbers, flags and labels, never what was read. */
export type UsageCheckpoint =
  null | boolean | number | string | UsageCheckpoint[] | { [name: string]: UsageCheckpoint };

const deepest = 8;
const longestList = 256;
const tellingNames = /prompt|thought|content|password|authorization|credential|apikey/i;

export function isCheckpoint(value: unknown, depth = 0): value is UsageCheckpoint {
  if (depth > deepest) return false;
  if (value === null || typeof value === "boolean" || isCount(value)) return true;
  if (typeof value === "string") return safeLabel(value) !== undefined;
  const isPart = (part: unknown) => isCheckpoint(part, depth + 1);
  if (Array.isArray(value)) return value.length <= longestList && value.every(isPart);
  return isRecord(value) && Object.keys(value).every(isName) && Object.values(value).every(isPart);
}

function isName(name: string): boolean {
  return /^[A-Za-z]\w{0,63}$/.test(name) && !tellingNames.test(name);
}
