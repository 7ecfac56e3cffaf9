/** The notes at the head of a document, such as those of a skill. */
export interface FrontMatter {
  name?: string;
  description?: string;
  /** All others, as they were written. */
  fields: readonly { key: string; value: string }[];
}

export interface FileViewText {
  frontMatter?: FrontMatter;
  /** The document's first heading, which stands with its notes then. */
  title?: string;
  body: string;
}

/** What the tool that reads files writes above their lines. */
const toolHead =
  /^(?:(?:Created At|Completed At|File Path|Total Lines):[^\n]*\n)*Showing lines \d+(?: to |-| - )\d+[^\n]*\n/;

/** The file itself: without the tool's head, and without the numbers of lines that come with it. */
function withoutToolHead(text: string): string {
  const head = toolHead.exec(text)?.[0];
  if (!head) return text;
  return text
    .slice(head.length)
    .split(/\r?\n/)
    .map((line) => line.replace(/^\d+:\s?/, ""))
    .join("\n");
}

const border = /^---[ \t]*$/;
const entryStart = /^([\w-]+)[ \t]*:(.*)$/;
const blockMark = /^[|>][+-]?$/;

interface Entry {
  key: string;
  parts: string[];
  isBlock: boolean;
}

export function splitFileViewText(given: string): FileViewText {
  const text = withoutToolHead(given);
  const lines = text.replace(/^\ufeff/, "").split(/\r?\n/);
  const end = border.test(lines[0] ?? "")
    ? lines.findIndex((line, at) => at > 0 && border.test(line))
    : -1;
  if (end < 0) return { body: text };
  const inside = lines.slice(1, end);
  const first = inside.find((line) => line.trim() && !line.startsWith("#"));
  const entries = first && entryStart.test(first) ? entriesOf(inside) : [];
  if (entries.length === 0) return { body: text };

  const name = entries.find(({ key }) => /^name$/i.test(key));
  const description = entries.find(({ key }) => /^description$/i.test(key));
  const frontMatter: FrontMatter = {
    ...(name && { name: name.value }),
    ...(description && { description: description.value }),
    fields: entries.filter((entry) => entry !== name && entry !== description),
  };
  const body = lines
    .slice(end + 1)
    .join("\n")
    .replace(/^\n+/, "");
  const title = titleOf(body, name?.value);
  return title
    ? { frontMatter, title, body: body.replace(/^[^\n]*\n*/, "") }
    : { frontMatter, body };
}

function entriesOf(lines: readonly string[]): { key: string; value: string }[] {
  const entries: Entry[] = [];
  for (const line of lines) {
    const [, key, given = ""] = entryStart.exec(line) ?? [];
    const last = entries.at(-1);
    if (key) {
      const value = given.trim();
      const isBlock = blockMark.test(value);
      entries.push({ key, parts: isBlock ? [] : [value], isBlock });
    } else if (last && (/^[ \t]/.test(line) || (last.isBlock && !line.trim()))) {
      last.parts.push(line.trim());
    }
  }
  return entries
    .map(({ key, parts, isBlock }) => ({
      key,
      value: isBlock
        ? parts.join("\n").trim()
        : unquoted(parts.join(" ").replace(/\s+/g, " ").trim()),
    }))
    .filter(({ value }) => value !== "");
}

function unquoted(text: string): string {
  const quote = text.length > 1 && /^["']/.exec(text)?.[0];
  if (!quote || !text.endsWith(quote)) return text;
  return text
    .slice(1, -1)
    .replace(/\\(["'\\])/g, "$1")
    .trim();
}

/** The document's own heading, without the name that its notes give already. */
function titleOf(body: string, name: string | undefined): string {
  const heading = /^[ \t]*#[ \t]+([^\n]*)/.exec(body)?.[1]?.trim() ?? "";
  const title = heading.replace(/[ \t]#+$/, "").trim();
  if (!name) return title;
  const lower = title.toLowerCase();
  const named = [`(${name})`, `（${name}）`].find((end) => lower.endsWith(end.toLowerCase()));
  return named ? title.slice(0, -named.length).trim() : title;
}
