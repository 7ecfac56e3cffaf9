import { decodeHtmlEntities } from "@zundra/protocol/html-entities";
import { textStart } from "@zundra/protocol/values";
import { decodeAs, decodeText } from "@zundra/system/decode-text";

const maximumTitleLength = 300;

/** The title in the beginning of a page; `contentType` as its server gave it. */
export function readPageTitle(page: Uint8Array, contentType: string): string | undefined {
  // Neither part passes a "<", so that a page of nothing but beginnings is read in one go.
  const title = /<title(?:\s[^<>]*)?>([^<]*)/i.exec(decodePage(page, contentType))?.[1] ?? "";
  return textStart(decodeHtmlEntities(title), maximumTitleLength) || undefined;
}

/** The text of a page, in the encoding that its server or the page itself names, or else in the likeliest. */
export function decodePage(page: Uint8Array, contentType: string): string {
  const start = Buffer.from(page.subarray(0, 2048)).toString("latin1");
  const encoding =
    /charset=["']?([\w-]+)/i.exec(contentType)?.[1] ??
    /<(?:meta[^>]+charset|\?xml[^>]+encoding)=["']?([\w-]+)/i.exec(start)?.[1];
  try {
    if (encoding) return decodeAs(encoding, page);
  } catch {
    // Nobody knows this one.
  }
  return decodeText(page) ?? decodeAs("utf-8", page);
}
