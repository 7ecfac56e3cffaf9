export interface XmlElement {
  /** In lower case, without its prefix. */
  name: string;
  /** The text between the name and the end of the tag. */
  attributes: string;
  content: string;
  /** Where it begins and ends. */
  start: number;
  end: number;
}

const longestName = 80;

/**
 * The elements with one of these names, in order. Prefixes and letter case don't matter. What is inside an element
 * isn't looked through.
 */
export function* elementsOf(xml: string, ...names: string[]): Generator<XmlElement> {
  const wanted = new Set(names);
  let at = 0;
  for (;;) {
    const start = xml.indexOf("<", at);
    const end = start < 0 ? -1 : xml.indexOf(">", start);
    if (end < 0) return;
    at = end + 1;
    const tag = readName(xml, start + 1, end);
    if (!tag || !wanted.has(tag.name)) continue;
    const { name } = tag;
    const isEmpty = xml[end - 1] === "/";
    const attributes = xml.slice(tag.end, isEmpty ? end - 1 : end);
    if (isEmpty) {
      yield { name, attributes, content: "", start, end: at };
      continue;
    }
    const close = findEnd(xml, name, xml.slice(start, tag.end), at);
    if (!close) {
      // No later one can have an end either.
      wanted.delete(name);
      continue;
    }
    yield { name, attributes, content: xml.slice(at, close.start), start, end: close.end };
    at = close.end;
  }
}

export function firstElement(xml: string, name: string): XmlElement | undefined {
  for (const element of elementsOf(xml, name)) return element;
  return undefined;
}

export const hasElement = (xml: string, name: string) => firstElement(xml, name) !== undefined;

function readName(
  xml: string,
  from: number,
  to: number,
): { name: string; end: number } | undefined {
  let end = from;
  const limit = Math.min(to, from + longestName);
  while (end < limit && !/[\s/]/.test(xml.charAt(end))) end += 1;
  const name = xml.slice(from, end).toLowerCase();
  return /^[a-z_]/.test(name) ? { name: name.slice(name.indexOf(":") + 1), end } : undefined;
}

/** Others of its name can lie in it, as a table in a table; `opening` is how they begin. */
function findEnd(xml: string, name: string, opening: string, from: number) {
  let inner = 0;
  let at = from;
  for (let start = xml.indexOf("</", from); start >= 0; start = xml.indexOf("</", start + 2)) {
    const end = xml.indexOf(">", start);
    if (end < 0) return undefined;
    if (readName(xml, start + 2, end)?.name !== name) continue;
    inner += countOpenings(xml.slice(at, start), opening);
    if (inner === 0) return { start, end: end + 1 };
    inner -= 1;
    at = end;
  }
  return undefined;
}

function countOpenings(xml: string, opening: string): number {
  let count = 0;
  for (let at = xml.indexOf(opening); at >= 0; at = xml.indexOf(opening, at + 1)) {
    const end = /[\s/>]/.test(xml.charAt(at + opening.length)) ? xml.indexOf(">", at) : -1;
    if (end > 0 && xml[end - 1] !== "/") count += 1;
  }
  return count;
}

/** Begins only where a name does: a long one without a value would take minutes. */
const attribute = /(?<![\w:.-])([\w:.-]+)\s*=\s*"([^"]*)"/g;

/** The value of a double-quoted attribute, decoded; its name is given whole, in lower case. */
export function attributeOf(attributes: string, name: string): string | undefined {
  for (const [, found = "", value = ""] of attributes.matchAll(attribute)) {
    if (found.toLowerCase() === name) return decodeXmlText(value);
  }
  return undefined;
}

/** The texts of all elements of a name, joined. */
export function xmlElementText(xml: string, name: string): string {
  return [...elementsOf(xml, name)].map(({ content }) => decodeXmlText(content)).join("");
}

/**
 * Text boxes and notes stand inside paragraphs, and have their own. Puts what is in `inner` elements behind the paragraph
 * around them, so that its words stay together; leaves out those that are `dropped`.
 */
export function withoutInner(
  xml: string,
  inner: readonly string[],
  dropped: readonly string[],
): string {
  const parts: string[] = [];
  let waiting = "";
  let at = 0;
  const take = (end: number) => {
    const text = xml.slice(at, end);
    const found = waiting ? /<\/\w+:p>/.exec(text) : null;
    const paragraphEnd = found ? found.index + found[0].length : 0;
    if (!found) parts.push(text);
    else {
      parts.push(text.slice(0, paragraphEnd), waiting, text.slice(paragraphEnd));
      waiting = "";
    }
  };
  for (const { name, content, start, end } of elementsOf(xml, ...inner, ...dropped)) {
    take(start);
    if (inner.includes(name)) waiting += content;
    at = end;
  }
  take(xml.length);
  return parts.join("") + waiting;
}

const signs: Readonly<Record<string, string>> = {
  tab: "\t",
  br: "\n",
  cr: "\n",
  nobreakhyphen: "\u2011",
};

/** The words of a paragraph in an office document, with its tabs and line ends where they stand. */
export function flowingText(xml: string): string {
  return [...elementsOf(xml, "t", ...Object.keys(signs))]
    .map(({ name, content }) => signs[name] ?? decodeXmlText(content))
    .join("");
}

export const oneLine = (text: string) => text.replace(/\s+/g, " ").trim();

const named: Readonly<Record<string, string>> = { quot: '"', apos: "'", lt: "<", gt: ">" };

export function decodeXmlText(text: string): string {
  if (!text.includes("&") && !text.includes("_x000")) return text;
  return text
    .replace(/_x000d_/gi, "")
    .replace(/&#(?:x([\da-f]{1,8})|(\d{1,10}));/gi, (_all, hex?: string, decimal?: string) =>
      characterOf(hex ? Number.parseInt(hex, 16) : Number(decimal)),
    )
    .replace(/&(quot|apos|lt|gt);/g, (_all, name: string) => named[name] ?? "")
    .replaceAll("&amp;", "&");
}

function characterOf(code: number): string {
  return code <= 0x10ffff && !(code >= 0xd800 && code <= 0xdfff) ? String.fromCodePoint(code) : "";
}
