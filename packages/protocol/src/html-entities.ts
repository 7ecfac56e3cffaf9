/** The characters that websites often write by name. */
const named: Readonly<Record<string, string>> = {
  amp: "&",
  lt: "<",
  gt: ">",
  quot: '"',
  apos: "'",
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

const numbered = (digits: string, base: number) => {
  const code = Number.parseInt(digits, base);
  return code >= 1 && code <= 0x10ffff ? String.fromCodePoint(code) : "";
};

/**
 * The plain text of a title that a website wrote for HTML. In one pass, so that an escaped tag stays
 * as text and nothing is decoded twice.
 */
export function decodeHtmlEntities(text = ""): string {
  return text
    .replace(
      /<[^>]*>|&(?:([a-z]{2,8})|#(\d{1,7})|#x([\da-f]{1,6}));/gi,
      (found, name?: string, decimal?: string, hexadecimal?: string) => {
        if (name) return named[name.toLowerCase()] ?? found;
        if (decimal) return numbered(decimal, 10);
        return hexadecimal ? numbered(hexadecimal, 16) : " ";
      },
    )
    .replace(/\s+/g, " ")
    .trim();
}
