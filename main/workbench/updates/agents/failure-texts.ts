import type { UpdateProblem } from "@zundra/protocol/records/updates";

/** What failed, and a sentence that tells what to do. It holds nothing of an installer's output. */
export interface Failure {
  problem: UpdateProblem;
  message: string;
}

/** The first that fits what a failed installer printed counts. */
const failures: readonly (readonly [signs: RegExp, problem: UpdateProblem, message: string])[] = [
  [
    /permission denied|eacces|not writable|not permitted|administrator|sudo/,
    "permission",
    "This installation needs permission from its owner or administrator. Open the official installer to continue.",
  ],
  [
    /managed|disabled_updates|updates.*disabled|organization|policy/,
    "managed",
    "Updates for this installation are managed by your organization. Contact its administrator or use the official instructions.",
  ],
  [
    /certificate|tls|ssl/,
    "certificate",
    "The update could not establish a trusted connection. Check your network or corporate certificate setup, then try again.",
  ],
  [
    /network|enotfound|econn|timeout|timed out|could not resolve|failed to download|connection/,
    "network",
    "The update could not be downloaded. Check your connection and try again.",
  ],
  [
    /no space|enospc|disk/,
    "disk",
    "There is not enough available disk space to finish the update. Free some space and try again.",
  ],
];

export function failureOf(output: string): Failure {
  const text = output.toLowerCase();
  const [, problem, message] = failures.find(([signs]) => signs.test(text)) ?? [];
  if (problem && message) return { problem, message };
  return {
    problem: "general",
    message:
      "The update did not finish. Check the installed version or open the official instructions before trying again.",
  };
}
