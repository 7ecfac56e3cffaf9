const noLineEnd = "\n\\ No newline at end of file";

/** The lines that differ, as one part of a diff without the lines around it. "" where nothing does. */
export function diffText(before: string | undefined, after: string): string {
  const old = linesOf(before ?? "");
  const now = linesOf(after);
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

function linesOf(text: string): string[] {
  if (text === "") return [];
  const lines = text.split("\n");
  const last = lines.pop();
  return last === "" ? lines : [...lines, `${last}${noLineEnd}`];
}
