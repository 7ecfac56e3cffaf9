/** What the program knows of a failure; pages turn each kind into a text of their own. */
export type ErrorKind =
  | "response-stream"
  | "response-failed"
  | "quota"
  | "subscription-quota"
  | "credits"
  | "auth-invalid"
  | "model-access"
  | "model-unavailable"
  | "read-missing"
  | "edit-conflict"
  | "schedule-parse"
  | "scope"
  | "text"
  | `web-${"blocked" | "missing" | "limited" | "format" | "network" | "failed"}`
  | "search-query-count"
  | `draft-${"limit" | "sync"}`
  | `project-delete-${"changed" | "busy" | "draft" | "incomplete"}`
  | `git-${"folder" | "branch" | "busy" | "conflict" | "worktree" | "failed"}`;

/** The mark that an error text begins with, such as "[zundra:quota:2h30m]". */
export function errorMarker(kind: ErrorKind, argument?: string): string {
  return argument === undefined ? `[zundra:${kind}]` : `[zundra:${kind}:${argument}]`;
}

/** Whether the engine wrote this text, which it marks with a warning sign, to report its own failure. */
export function zundraExecutorDiagnostic(text: string): boolean {
  return /^\s*\u26a0\ufe0f?\s*agent executor error:/i.test(text);
}

const unit = String.raw`(?:d(?:ays?)?|h(?:ours?|rs?)?|m(?:in(?:ute)?s?)?|s(?:ec(?:ond)?s?)?)(?![a-z])`;
const amount = String.raw`\d+(?:\.\d+)?\s*${unit}`;
const resetTime = new RegExp(
  String.raw`(?:reset|retry|again|wait)\D{0,24}(${amount}(?:[\s,]*${amount})*)`,
  "i",
);

/** When a quota is full again, out of a service's error text: "Resets in 2 hours 30m" is "2h30m". */
export function extractResetDuration(text: string): string | undefined {
  const groups = resetTime.exec(text)?.[1]?.matchAll(/(\d+)(?:\.\d+)?\s*([dhms])/gi);
  return (
    groups && Array.from(groups, ([, digits, letter]) => digits + letter!.toLowerCase()).join("")
  );
}

const durationUnits = [
  ["d", 86_400],
  ["h", 3_600],
  ["m", 60],
  ["s", 1],
] as const;

/** "90m" as users read it, "1h 30m": without minutes beside days; nothing for any other text. */
export function parseDurationText(text: string): string | undefined {
  const compact = text.replace(/\s/g, "").toLowerCase();
  if (!/^(?:\d{1,9}[dhms])+$/.test(compact)) return undefined;

  let seconds = 0;
  for (const [unit, size] of durationUnits) {
    for (const [, count] of compact.matchAll(new RegExp(`(\\d+)${unit}`, "g"))) {
      seconds += Number(count) * size;
    }
  }
  const counts = durationUnits.map(([unit, size]) => {
    const count = Math.floor(seconds / size);
    seconds -= count * size;
    return { unit, count };
  });
  const first = counts.findIndex(({ count }) => count > 0);
  if (first < 0) return undefined;
  return counts
    .slice(first, first < 2 ? first + 2 : first + 1)
    .filter(({ count }) => count > 0)
    .map(({ unit, count }) => `${count}${unit}`)
    .join(" ");
}
