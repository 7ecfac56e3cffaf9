/** The characters that websites and agents often write by name. */
const named: Readonly<Record<string, string>> = {
  amp: "&",
  lt: "<",
  gt: ">",
  quot: '"',
  apos: "'",
  colon: ":",
  sol: "/",
  bsol: "\\",
  nbsp: " ",
  ndash: "–",
  mdash: "—",
  hellip: "…",
  lsquo: "‘",
  rsquo: "’",
  ldquo: "“",
  rdquo: "”",
  laquo: "«",
  raquo: "»",
  middot: "·",
  bull: "•",
};

/** A text as a reader of HTML sees it. Nothing is decoded twice: "&amp;lt;" is "&lt;". */
export function decodeEntities(text: string): string {
  return text.replace(
    /&(?:#x([\da-f]+)|#(\d+)|([a-z]+));/gi,
    (found, hexadecimal?: string, decimal?: string, name?: string) => {
      if (name) return named[name.toLowerCase()] ?? found;
      const code = hexadecimal ? Number.parseInt(hexadecimal, 16) : Number(decimal);
      return code <= 0x10ffff ? String.fromCodePoint(code) : "\uFFFD";
    },
  );
}

/** The plain text of a title that a website wrote for HTML, without its tags. */
export function decodeHtmlEntities(html = ""): string {
  // Behind the last ">" no tag ends, however often one begins there.
  const tagsEnd = html.lastIndexOf(">") + 1;
  const text = html.slice(0, tagsEnd).replace(/<[^>]*>/g, " ") + html.slice(tagsEnd);
  return decodeEntities(text)
    .replace(/[\0\uFFFD]/g, "")
    .replace(/\s+/g, " ")
    .trim();
}
