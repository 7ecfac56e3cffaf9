/** The lines that differ, as one part of a diff without the lines around it. "" where nothing does. */
export function diffText(before: string | undefined, after: string): string {
  const old = before === undefined ? [] : before.split("\n");
  const now = after.split("\n");
  const shorter = Math.min(old.length, now.length);
  let start = 0;
  while (start < shorter && old[start] === now[start]) start += 1;
  if (start === old.length && start === now.length) return "";
  let end = 0;
  while (end < shorter - start && old.at(-1 - end) === now.at(-1 - end)) end += 1;

  const removed = old.slice(start, old.length - end);
  const added = now.slice(start, now.length - end);
  const place = ({ length }: string[]) => `${length > 0 ? start + 1 : start},${length}`;
  return [
    `@@ -${place(removed)} +${place(added)} @@`,
    ...removed.map((line) => `-${line}`),
    ...added.map((line) => `+${line}`),
  ].join("\n");
}
