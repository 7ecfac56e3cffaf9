import { isPublicReadUrl } from "@zundra/protocol/addresses";
import { createSourceReader } from "../sources.ts";
import { createPublicWeb, type PublicWeb, type PublicWebOptions } from "./public-web.ts";
import { readDocument, readPage } from "./reading-threads.ts";

/** How the tools read what is not the user's own. */
export interface Research {
  web: PublicWeb;
  /** Where an address of a search result leads. */
  resolveRedirect: (address: string) => Promise<string>;
  readPage: typeof readPage;
  readDocument: typeof readDocument;
}

export function createResearch(options: PublicWebOptions = {}): Research {
  const { isPublic = isPublicReadUrl } = options;
  const { resolveRedirectUrl } = createSourceReader(isPublic);
  return {
    web: createPublicWeb(options),
    resolveRedirect: (address) => resolveRedirectUrl(address, 6_000),
    readPage,
    readDocument,
  };
}
