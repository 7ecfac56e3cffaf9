const named: Readonly<Record<string, string>> = {
  amp: "&",
  lt: "<",
  gt: ">",
  quot: '"',
  apos: "'",
  nbsp: " ",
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
      /<[^>]*>|&(?:(amp|lt|gt|quot|apos|nbsp)|#(\d+)|#x([\da-f]+));/gi,
      (_, name?: string, decimal?: string, hexadecimal?: string) => {
        if (name) return named[name.toLowerCase()] ?? "";
        if (decimal) return numbered(decimal, 10);
        return hexadecimal ? numbered(hexadecimal, 16) : " ";
      },
    )
    .replace(/\s+/g, " ")
    .trim();
}
