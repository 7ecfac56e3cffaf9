/** The first that fits what a failed installer printed tells the user what to do. */
const failures: readonly (readonly [signs: RegExp, sentence: string])[] = [
  [
    /permission denied|eacces|not writable|not permitted|administrator|sudo/,
    "This installation needs permission from its owner or administrator. Open the official installer to continue.",
  ],
  [
    /managed|disabled_updates|updates.*disabled|organization|policy/,
    "Updates for this installation are managed by your organization. Contact its administrator or use the official instructions.",
  ],
  [
    /certificate|tls|ssl/,
    "The update could not establish a trusted connection. Check your network or corporate certificate setup, then try again.",
  ],
  [
    /network|enotfound|econn|timeout|timed out|could not resolve|failed to download|connection/,
    "The update could not be downloaded. Check your connection and try again.",
  ],
  [
    /no space|enospc|disk/,
    "There is not enough available disk space to finish the update. Free some space and try again.",
  ],
];

/** What failed, in a sentence that holds nothing of the output. */
export function failureText(output: string): string {
  const text = output.toLowerCase();
  return (
    failures.find(([signs]) => signs.test(text))?.[1] ??
    "The update did not finish. Check the installed version or open the official instructions before trying again."
  );
}
