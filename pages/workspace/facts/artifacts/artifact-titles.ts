import { decodeEntities } from "@zundra/protocol/html-entities";
import { pathBaseName } from "@zundra/protocol/paths";
import type { TurnItem } from "@zundra/protocol/records/turn";
import { structuredContentOf } from "@zundra/protocol/tool-results";
import { isRecord, trimmedText } from "@zundra/protocol/values";
import { withoutFileScheme } from "../paths/file-references.ts";
import { isImagePath, parsePathLineRange } from "../paths/tool-paths.ts";
import { normalizeWorkspacePath, resolveChatPath } from "../paths/workspace-paths.ts";
import { parseToolCall } from "../tools/tool-call.ts";
import { extractChatArtifacts } from "./chat-artifacts.ts";
import { pathOfItem } from "./artifact-paths.ts";
import { type ChatOf, type ChatPlace, rememberedByTurn } from "./remembered-by-turn.ts";
import { isDeckFileName } from "./slide-decks.ts";

/** What a tool called a file that it found or made. */
interface TitledFile {
  path: string;
  title: string;
}

const comparedPath = (path: string) =>
  normalizeWorkspacePath(withoutFileScheme(parsePathLineRange(path).path));

/** Whether a path is meant by one that may be its name alone. */
const means = (given: string, path: string) =>
  path === given || (!given.includes("/") && given !== "" && pathBaseName(path) === given);

const titlesOf = rememberedByTurn<TurnItem, TitledFile, readonly TitledFile[]>(
  (item, _turnId, { cwd }) => [...foundImages(item), ...madeImage(item, cwd)],
  (files) => files,
);

function foundImages({ result, mediaResult }: TurnItem): TitledFile[] {
  const record = structuredContentOf(result) ?? (isRecord(mediaResult) ? mediaResult : {});
  const images = Array.isArray(record.images) ? record.images.filter(isRecord) : [];
  return images.flatMap(({ path, title }) =>
    typeof path === "string" && trimmedText(title)
      ? [{ path: comparedPath(path), title: decodeEntities(trimmedText(title)) }]
      : [],
  );
}

function madeImage(item: TurnItem, cwd: ChatPlace["cwd"]): TitledFile[] {
  const record = isRecord(item.mediaResult) ? item.mediaResult : structuredContentOf(item.result);
  const { imageOperation, path, title: own } = record ?? {};
  const isMade = imageOperation === "generate" || imageOperation === "edit";
  if (!isMade || typeof path !== "string" || !isImagePath(path)) return [];
  const { args } = parseToolCall(item);
  const title = decodeEntities(trimmedText(own) || trimmedText(args.title));
  const prompt = decodeEntities(trimmedText(args.prompt ?? args.Prompt));
  // A title that only repeats what was asked for is none.
  return title && title !== prompt ? [{ path: resolveChatPath(path, cwd), title }] : [];
}

/** How a file is called that is named in a chat; nothing when nobody has called it anything. */
export function artifactTitleForPath(chat: ChatOf<TurnItem>, given: string): string | undefined {
  const path = comparedPath(given);
  const artifacts = extractChatArtifacts(chat).filter(
    (item) => item.filePath && means(path, pathOfItem(item)),
  );
  const only = artifacts.length === 1 ? artifacts[0] : undefined;
  const isNamed = only && !(only.kind === "image" && only.title === pathBaseName(path));
  if (isNamed) return only.title;
  const told = titlesOf(chat).filter((file) => means(path, file.path));
  const titles = new Set(told.map(({ title }) => title));
  return titles.size === 1 ? [...titles][0] : only?.title;
}

/** Whether a file of the chat is a presentation. */
export function isSlideDeckPath(chat: ChatOf<TurnItem>, given: string): boolean {
  if (!given) return false;
  const path = comparedPath(given);
  const decks = extractChatArtifacts(chat).filter(({ isSlideDeck }) => isSlideDeck);
  return isDeckFileName(path) || decks.some((item) => means(path, pathOfItem(item)));
}
