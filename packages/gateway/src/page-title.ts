import { textStart } from "@zundra/protocol/values";

const maximumTitleLength = 300;

/** The title in the beginning of a page; `contentType` as its server gave it. */
export function readPageTitle(page: Uint8Array, contentType: string): string | undefined {
  const start = Buffer.from(page.subarray(0, 2048)).toString("latin1");
  const encoding =
    /charset=["']?([\w-]+)/i.exec(contentType)?.[1] ??
    /<meta[^>]+charset=["']?([\w-]+)/i.exec(start)?.[1];
  const title = /<title[^>]*>([^<]*)/i.exec(decode(page, encoding))?.[1] ?? "";
  const text = decodeEntities(title).replace(/\s+/g, " ").trim();
  return textStart(text, maximumTitleLength) || undefined;
}

function decode(page: Uint8Array, encoding = "utf-8"): string {
  try {
    return new TextDecoder(encoding).decode(page);
  } catch {
    return new TextDecoder().decode(page);
  }
}

/** Characters that pages often write by name. */
const named: Record<string, string> = {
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

function decodeEntities(text: string): string {
  return text.replace(
    /&(?:#(\d{1,7})|#x([\da-f]{1,6})|(\w{1,8}));/gi,
    (entity, decimal, hexadecimal, name) => {
      if (name) return named[String(name).toLowerCase()] ?? entity;
      const code = decimal ? Number(decimal) : Number.parseInt(String(hexadecimal), 16);
      return code <= 0x10ffff ? String.fromCodePoint(code) : entity;
    },
  );
}
