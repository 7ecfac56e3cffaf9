import { sameWidth } from "./office-preview.ts";

/** A table in Markdown, whose first row is its head; "" for one without rows. */
export function pipeTable(rows: readonly string[][]): string {
  const [first, ...rest] = sameWidth(rows);
  if (!first) return "";
  return [line(first), line(first.map(() => "---")), ...rest.map(line)].join("\n");
}

const line = (cells: readonly string[]) =>
  `| ${cells.map((cell) => cell.replaceAll("|", "\\|")).join(" | ")} |`;
