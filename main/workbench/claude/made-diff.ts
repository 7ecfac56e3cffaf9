import { isRecord } from "@zundra/protocol/values";

type Fields = Record<string, unknown>;

const hunkNumbers = ["oldStart", "oldLines", "newStart", "newLines"];
const linesOf = (text: unknown) => (typeof text === "string" ? text.split("\n") : []);

/**
 * What a writing tool really changed in a file that was there before, as a unified diff. The tool shows tabs at
 * the beginning of a line as blanks; an undo needs the lines as they are in the file.
 */
export function madeDiff(details: Fields): string | undefined {
  const patch = Array.isArray(details.structuredPatch) ? details.structuredPatch : [];
  if (patch.length === 0) return undefined;
  const before = linesOf(details.originalFile);
  const after = linesOf(details.content ?? editedText(details));
  const hunks = patch.filter(isRecord).flatMap((hunk) => {
    const [oldStart = 1, oldLines, newStart = 1, newLines] = hunkNumbers.map((name) =>
      Number(hunk[name]),
    );
    let [old, now] = [oldStart - 1, newStart - 1];
    const shown = Array.isArray(hunk.lines) ? hunk.lines.map(String) : [];
    const lines = shown.map((line) => {
      if (!/^[ +-]/.test(line)) return line;
      const exact = line.startsWith("+") ? after[now] : before[old];
      if (!line.startsWith("+")) old += 1;
      if (!line.startsWith("-")) now += 1;
      return exact !== undefined && asShown(exact) === line.slice(1)
        ? line.charAt(0) + exact
        : line;
    });
    return [`@@ -${oldStart},${oldLines} +${newStart},${newLines} @@`, ...lines];
  });
  return hunks.join("\n");
}

function asShown(line: string): string {
  return line.replace(/^\t+/, (tabs) => "  ".repeat(tabs.length));
}

function editedText({ originalFile, oldString, newString, replaceAll }: Fields): unknown {
  const [text, old, now] = [originalFile, oldString, newString];
  if (typeof text !== "string" || typeof old !== "string" || typeof now !== "string" || !old) {
    return undefined;
  }
  return replaceAll === true ? text.replaceAll(old, () => now) : text.replace(old, () => now);
}
