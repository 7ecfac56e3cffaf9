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

/**
 * The elements of a name; with `hasBody`, up to their ends. Passes each character once: patterns over whole
 * tags take minutes for a page that is made for it.
 */
export function* elementsOf(html: string, name: string, hasBody = false): Generator<HtmlElement> {
  const opening = new RegExp(`<(?:${name})\\b`, "gi");
  const ending = new RegExp(`</(?:${name})\\s*>`, "gi");
  for (let found = opening.exec(html); found; found = opening.exec(html)) {
    const { index } = found;
    const bodyAt = html.indexOf(">", opening.lastIndex) + 1;
    if (bodyAt === 0) return;
    ending.lastIndex = bodyAt;
    const end = hasBody ? ending.exec(html) : undefined;
    if (end === null) return;
    const bodyEnd = end?.index ?? bodyAt;
    const close = end?.[0] ?? "";
    opening.lastIndex = bodyEnd + close.length;
    yield {
      index,
      all: html.slice(index, opening.lastIndex),
      open: html.slice(index, bodyAt),
      body: html.slice(bodyAt, bodyEnd),
      close,
    };
  }
}

export function attributeOf(tag: string, name: string): { all: string; value: string } | undefined {
  const pattern = new RegExp(`\\b${name}\\s*=\\s*(?:"([^"]*)"|'([^']*)'|([^\\s"'>]+))`, "i");
  const found = pattern.exec(tag);
  return found ? { all: found[0], value: found[1] ?? found[2] ?? found[3] ?? "" } : undefined;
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
