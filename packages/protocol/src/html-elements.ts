/** A part of a text that may be replaced. */
export interface Piece {
  index: number;
  all: string;
}

export interface HtmlElement extends Piece {
  /** The opening tag. */
  open: string;
  body: string;
  close: string;
}

/** `url(…)` in a style sheet; one of its groups is the address. */
export const cssAddress = /url\(\s*(?:"([^"]*)"|'([^']*)'|([^()'"\s]+))\s*\)/gi;

/**
 * The elements of a name; with `hasBody`, up to their ends. Passes each character once: patterns over whole
 * tags take minutes for a page that is made for it.
 */
export function* elementsOf(html: string, name: string, hasBody = false): Generator<HtmlElement> {
  const opening = new RegExp(`<(?:${name})\\b`, "gi");
  for (let found = opening.exec(html); found; found = opening.exec(html)) {
    const element = readElement(html, found.index, hasBody ? name : undefined);
    if (!element) return;
    opening.lastIndex = found.index + element.all.length;
    yield element;
  }
}

/** With `name`: up to the end of that element. */
function readElement(html: string, index: number, name?: string): HtmlElement | undefined {
  const bodyAt = html.indexOf(">", index) + 1;
  if (bodyAt === 0) return undefined;
  const ending = new RegExp(`</(?:${name})\\s*>`, "gi");
  ending.lastIndex = bodyAt;
  const end = name === undefined ? undefined : ending.exec(html);
  if (end === null) return undefined;
  const bodyEnd = end?.index ?? bodyAt;
  const close = end?.[0] ?? "";
  return {
    index,
    all: html.slice(index, bodyEnd + close.length),
    open: html.slice(index, bodyAt),
    body: html.slice(bodyAt, bodyEnd),
    close,
  };
}

export interface OwnFileElement extends HtmlElement {
  name: "link" | "img" | "script";
}

/** What in a page may lead to files beside it; what only looks so, in a comment or a script, doesn't count. */
export function* elementsWithFiles(html: string): Generator<OwnFileElement> {
  const opening = /<(?:(!--)|(script|style|textarea|title|link|img)\b)/gi;
  for (let found = opening.exec(html); found; found = opening.exec(html)) {
    const { index } = found;
    if (found[1]) {
      const end = html.indexOf("-->", opening.lastIndex);
      if (end < 0) return;
      opening.lastIndex = end;
      continue;
    }
    const name = found[2]?.toLowerCase() ?? "";
    const isOpen = name === "link" || name === "img";
    const element = readElement(html, index, isOpen ? undefined : name);
    if (!element) return;
    opening.lastIndex = index + element.all.length;
    if (isOpen || name === "script") yield { ...element, name };
  }
}

/** `all` is the attribute as it was written. What only looks like it, in the value of another one, doesn't count. */
export function attributeOf(tag: string, name: string): { all: string; value: string } | undefined {
  const value = /\s*=\s*(?:"([^"]*)"|'([^']*)'|([^\s"'>]+))/.source;
  const pattern = new RegExp(`(?<=[\\s"'/])${name}${value}|=\\s*(?:"[^"]*"|'[^']*')`, "gi");
  for (const [all, ...values] of tag.matchAll(pattern)) {
    const found = values.find((each) => each !== undefined);
    if (found !== undefined) return { all, value: found };
  }
  return undefined;
}

/** Like `replace`, for replacements that take their time. */
export async function replaceEach<Found extends Piece>(
  text: string,
  pieces: Iterable<Found>,
  replacement: (piece: Found) => Promise<string>,
): Promise<string> {
  const parts: string[] = [];
  let end = 0;
  for (const piece of pieces) {
    parts.push(text.slice(end, piece.index), await replacement(piece));
    end = piece.index + piece.all.length;
  }
  return parts.join("") + text.slice(end);
}

/** What a pattern finds, with its groups. */
export function* matchesOf(
  text: string,
  pattern: RegExp,
): Generator<Piece & { groups: readonly (string | undefined)[] }> {
  for (const match of text.matchAll(pattern)) {
    const [all, ...groups] = match;
    yield { index: match.index, all, groups };
  }
}
