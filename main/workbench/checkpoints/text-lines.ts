import { computeLineEdits } from "./line-edits.ts";

/** Without their line breaks, of whichever kind. */
export function splitLines(text: string): string[] {
  return text.replaceAll("\r\n", "\n").split("\n");
}

function isWindows(line: string | undefined): boolean {
  return line?.endsWith("\r") ?? false;
}

/** Joins lines with the line breaks that they have in `model`; new ones get those that most have there. */
export function joinLines(lines: readonly string[], model: string): string {
  const modelLines = model.split("\n");
  const windowsCount = modelLines.filter(isWindows).length;
  if (windowsCount === 0) return lines.join("\n");
  if (windowsCount === modelLines.length - 1) return lines.join("\r\n");

  const mostBreaks = windowsCount * 2 > modelLines.length ? "\r\n" : "\n";
  const breaks = lines.map(() => mostBreaks);
  let copied = 0;
  let shift = 0;
  const copyUntil = (end: number) => {
    for (; copied < end; copied += 1)
      breaks[copied + shift] = isWindows(modelLines[copied]) ? "\r\n" : "\n";
  };
  for (const { baseStart, baseEnd, replacement } of computeLineEdits(splitLines(model), lines)) {
    copyUntil(baseStart);
    shift += replacement.length - (baseEnd - baseStart);
    copied = baseEnd;
  }
  copyUntil(modelLines.length);
  return lines
    .map((line, index) => (index < lines.length - 1 ? line + breaks[index] : line))
    .join("");
}
