import { join } from "node:path";

const developmentOrigin = "http://127.0.0.1:4185";

/** What a window loads: a page of the program's, or the same page from the development server. */
export type PageEntry =
  { kind: "url"; url: string } | { kind: "file"; path: string; query: Record<string, string> };

export interface PageEntryOptions {
  /** Where the program's own pages are. */
  pageFolder: string;
  packaged: boolean;
  /** Where the pages are served while they are worked on; an installed program never asks there. */
  rendererUrl?: string | undefined;
  /** The chat that the page begins with. */
  chatId?: string | undefined;
  /** Whether the window is for an account's cloud workspace. */
  ofAccount?: boolean;
}

export function rendererEntry(options: PageEntryOptions): PageEntry {
  const { pageFolder, packaged, rendererUrl, chatId, ofAccount = false } = options;
  const query: Record<string, string> = chatId ? { chat: chatId } : {};
  if (!packaged && rendererUrl?.replace(/\/$/, "") === developmentOrigin) {
    const url = new URL(ofAccount ? "/assistant.html" : "/", developmentOrigin);
    url.search = new URLSearchParams(query).toString();
    return { kind: "url", url: url.href };
  }
  const page = ofAccount ? "assistant.html" : "index.html";
  return { kind: "file", path: join(pageFolder, page), query };
}

/** Whether a page may lead itself there: only the development server's reloads itself. */
export function mayNavigate(entry: PageEntry, address: string): boolean {
  if (entry.kind === "file" || !URL.canParse(address)) return false;
  const from = new URL(entry.url);
  const to = new URL(address);
  return to.origin === from.origin && to.pathname === from.pathname;
}
