import type { ChatAttachment } from "@zundra/protocol/records/attachment";
import type { FilePreview } from "@zundra/protocol/records/files";
import { decodeEntities } from "@zundra/protocol/html-entities";
import { isRecord } from "@zundra/protocol/values";
import { useEffect, useState } from "react";
import {
  type AttachmentCategory,
  attachmentCategory,
} from "../../../facts/artifacts/attachment-kinds.ts";
import type { ChatViewCaches } from "../../../facts/caches/chat-view-caches.ts";
import { cacheLifetime } from "../../../facts/caches/chat-view-caches.ts";
import { ResourceCache } from "../../../facts/caches/resource-cache.ts";
import { chatViewCachesOf } from "../../../store/chat-view-resources.ts";
import { useWorkspace } from "../../../store/workspace-context.tsx";

/** What the chip of a file tells of what is in it. */
export interface AttachmentFacts {
  /** How many there are of what the file consists of. */
  count?: number;
  unit?: "rows" | "sheets" | "slides" | "lines";
  /** Its beginning. */
  lines: readonly string[];
}

/** Bytes; a larger file isn't read for a small picture. */
const largestRead = 12 * 1024 * 1024;
const shownLines = 4;
/** Characters of a file in which its first lines are looked for. */
const beginning = 8000;

const withContent: ReadonlySet<AttachmentCategory> = new Set([
  "code",
  "text",
  "sheet",
  "slides",
  "doc",
]);

function isRead({ unavailable, path, size }: ChatAttachment, category: AttachmentCategory) {
  return !unavailable && path !== "" && size <= largestRead && withContent.has(category);
}

function firstLines(text: string): string[] {
  const words = text
    .slice(0, beginning)
    .replace(/<(style|script)\b[^>]*>[^]*?<\/\1>/gi, "\n")
    .replace(/<[a-z/!][^<>]*>/gi, "\n");
  const lines = words.split("\n").map((line) => decodeEntities(line).replaceAll("\t", " ").trim());
  return lines.filter(Boolean).slice(0, shownLines);
}

const lineCount = (text: string) => text.split("\n").filter((line) => line.trim()).length;

/** Kept in place of the whole file. */
function factsOf(file: FilePreview, category: AttachmentCategory): AttachmentFacts {
  if (file.kind === "pptx") return { lines: [], count: file.slides.length, unit: "slides" };
  if (file.kind === "xlsx") {
    const [sheet] = file.sheets;
    const rows = isRecord(sheet) && Array.isArray(sheet.rows) ? sheet.rows.length : 0;
    return file.sheets.length > 1
      ? { lines: [], count: file.sheets.length, unit: "sheets" }
      : { lines: [], count: rows, unit: "rows" };
  }
  if (file.kind !== "text") return { lines: [] };
  const { content, previewContent, truncated } = file;
  const lines = firstLines(previewContent || content);
  // Of a part nobody knows how much the whole has.
  if (truncated || category === "doc") return { lines };
  return { lines, count: lineCount(content), unit: category === "sheet" ? "rows" : "lines" };
}

const caches = new WeakMap<ChatViewCaches, ResourceCache<AttachmentFacts | undefined>>();

/** For all chips of the page; it goes with the account. */
function cacheOf(owner: ChatViewCaches) {
  const known = caches.get(owner);
  if (known) return known;
  const cache = new ResourceCache<AttachmentFacts | undefined>({
    limit: 120,
    budget: 64 * 1024,
    weigh: () => 400,
  });
  caches.set(owner, cache);
  return cache;
}

/** What can't be read has none, and isn't asked for again for a while. */
export function useAttachmentFacts(
  chatId: string,
  attachment: ChatAttachment,
): AttachmentFacts | undefined {
  const { store } = useWorkspace();
  const { path } = attachment;
  const category = attachmentCategory(attachment);
  const key = chatId && isRead(attachment, category) ? JSON.stringify([chatId, path]) : "";
  const [found, setFound] = useState<{ key: string; facts: AttachmentFacts | undefined }>();
  const cache = cacheOf(chatViewCachesOf(store));

  useEffect(() => {
    const readFile = store.api?.chats?.readFile;
    if (!key || !readFile) return undefined;
    let isWanted = true;
    const load = async () => {
      const file = await readFile(chatId, path).catch(() => undefined);
      return file && factsOf(file, category);
    };
    cache.read(key, load, cacheLifetime).then(
      (facts) => isWanted && setFound({ key, facts }),
      // The account has changed, and with it everything else.
      () => undefined,
    );
    return () => {
      isWanted = false;
    };
  }, [store, cache, key, chatId, path, category]);

  return found?.key === key ? found.facts : cache.peek(key);
}
