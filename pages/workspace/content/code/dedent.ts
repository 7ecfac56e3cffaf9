const indentOf = (line: string) => line.length - line.trimStart().length;

const elements =
  "html|head|body|div|section|main|header|footer|nav|article|aside|ul|ol|li|table|thead|tbody|tr|" +
  "form|select|script|style|svg|g|defs";
const tag = new RegExp(String.raw`<(/?)(?:${elements})\b[^>]*?(/?)>`, "gi");
const closingStart = new RegExp(`^</(?:${elements})>`, "i");

/** Code without the indentation that all its lines share. */
export function dedentCode(text: string, language = "", disabled = false): string {
  if (disabled || text === "") return text;
  const lines = text
    .split("\n")
    .map((line) => line.replace(/^[ \t]*\t/, (blanks) => blanks.replaceAll("\t", "  ")));
  const indents = lines.filter((line) => line.trim()).map(indentOf);
  const shared = indents.reduce((least, indent) => Math.min(least, indent), Infinity);
  const dedented =
    shared >= 2 && shared < Infinity ? lines.map((line) => line.slice(shared)) : lines;

  const isMarkup = /^(?:html|xml|svg)$/i.test(language);
  const isFlat = indents.length >= 2 && dedented.every((line) => !/^\s+\S/.test(line));
  return (isMarkup && isFlat ? indentElements(dedented) : dedented).join("\n");
}

/** Gives markup that lost its indentation two blanks for each open element. */
function indentElements(lines: readonly string[]): string[] {
  let depth = 0;
  return lines.map((line) => {
    const text = line.trim();
    if (closingStart.test(text)) depth = Math.max(0, depth - 1);
    const indented = text && "  ".repeat(depth) + text;
    const rest = text.replace(/<!--[^]*?-->/g, "").replace(closingStart, "");
    for (const [, closes, isEmpty] of rest.matchAll(tag)) {
      if (!isEmpty) depth = Math.max(0, depth + (closes ? -1 : 1));
    }
    return indented;
  });
}
