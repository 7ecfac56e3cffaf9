import { PublicReadError, type PublicWeb } from "@zundra/gateway/research/public-web";
import { createResearch, type Research } from "@zundra/gateway/research/research";

export interface WebPage {
  type?: string;
  body?: string | Uint8Array;
  /** What its server answers in place of a page. */
  status?: number;
}

/** A web of these pages alone, by their addresses. What follows a question mark may be left out. */
export function webDouble(pages: Readonly<Record<string, WebPage>>): Research {
  const read: PublicWeb["read"] = (address, { signal, maximumBytes }) => {
    signal?.throwIfAborted();
    const page = pages[address] ?? pages[address.split("?")[0] ?? ""];
    const { type = "text/html", body = "", status = 200 } = page ?? { status: 404 };
    if (status !== 200) throw new PublicReadError(`The server answered ${status}.`, status);
    const bytes = Buffer.from(body as Uint8Array);
    return Promise.resolve({
      address,
      type,
      bytes: bytes.subarray(0, maximumBytes),
      isCut: bytes.length > maximumBytes,
    });
  };
  const web: PublicWeb = { read: async (...request) => read(...request) };
  return { ...createResearch(), web, resolveRedirect: (address) => Promise.resolve(address) };
}
