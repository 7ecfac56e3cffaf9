import { isPublicReadUrl } from "./addresses.ts";
import type { TurnItem, TurnRecord } from "./records/turn.ts";
import {
  bareToolName,
  isBrowserToolName,
  ownToolServers,
  zundraSearchTools,
} from "./tool-names.ts";
import { structuredContentOf } from "./tool-results.ts";
import { isRecord } from "./values.ts";

/**
 * An address can carry data away, so a misled agent could have a picture load, or a page read, from one that it has
 * made up. Only the user's words, searches and pages tell addresses; what a command prints, the agent has chosen.
 */

const searchTools: ReadonlySet<string> = new Set([
  ...zundraSearchTools,
  "WebSearch",
  "search_images",
  "search_video",
  "search_audio",
  "search_places",
]);
const pageTools: ReadonlySet<string> = new Set(["read_url", "read_url_content"]);

type Test = (text: string) => boolean;

/** What agents of other chats wrote stands among the user's words, and behind the answers of tools. */
const notes = /^From ".*" \(chat \S+\):(?:\n> .*)*/gm;

function holds(value: unknown, test: Test): boolean {
  if (typeof value === "string") return test(value) && test(value.replace(notes, ""));
  if (Array.isArray(value)) return value.some((each) => holds(each, test));
  return isRecord(value) && Object.values(value).some((each) => holds(each, test));
}

/** Claude Code's own search gives its findings as a line of text. */
const findings = /^(?:Links: )?\[\{.*/m;
/** What was asked for, and pages that a model has opened, by whatever address it chose. */
const chosen = /^(?:arguments|contextPages)$/;

/** Whether a search has found the address. Beside it stands what a model has written, as the agent told it to. */
function finds(value: unknown, isWhole: Test): boolean {
  if (Array.isArray(value)) return value.some((each) => finds(each, isWhole));
  if (!isRecord(value)) return false;
  return Object.entries(value).some(([name, each]) =>
    typeof each === "string"
      ? /ur[li]$/i.test(name) && isWhole(each)
      : !chosen.test(name) && finds(each, isWhole),
  );
}

const before = /(?:^|[\s"'<>()[\]{}|`*,;:])$/;
const after = /^\/?(?:#|$|[\s"'<>)\]}|\\`*]|[.,;:!?]+(?:$|[\s"'<>)\]}]))/;

/** Finds the address where it stands whole: a part of a longer one would be the agent's choice. */
function wholeAddress(address: string): Test {
  const [place = ""] = address.split("#");
  const bare = place.replace(/\/$/, "");
  return (text) => {
    for (let at = text.indexOf(bare); at >= 0; at = text.indexOf(bare, at + 1)) {
      const end = at + bare.length;
      if (before.test(text.slice(Math.max(0, at - 1), at)) && after.test(text.slice(end, end + 9)))
        return true;
    }
    return false;
  };
}

function tells(item: TurnItem, address: string): boolean {
  const isWhole = wholeAddress(address);
  const { type, text, content, server, result, mediaResult, results, items = [] } = item;
  if (type === "userMessage") {
    const isNamed = wholeAddress(address.replace(/^https?:\/\/(?:www\.)?/, ""));
    return holds([text, content], (said) => isWhole(said) || isNamed(said));
  }
  if (type === "agentMessage" || type === "reasoning") return false;
  if (items.some((inner) => tells(inner, address))) return true;
  // What the agent has asked for comes back with each answer.
  const isAsked = holds([item.arguments, item.query, item.queries], (asked) =>
    asked.includes(address),
  );
  if (isAsked || (server && !ownToolServers.includes(server))) return false;
  const tool = bareToolName(item.tool ?? item.name ?? "");
  const found = structuredContentOf(result);
  const isSearch = type === "webSearch" || searchTools.has(tool);
  const isPage = pageTools.has(tool);
  // Google's models read pages that let nobody else in, and answer what the agent has asked.
  const isModels = [found, mediaResult].some((told) => isRecord(told) && told.source === "gemini");
  if (isSearch || (isPage && isModels)) {
    const line = typeof result === "string" ? findings.exec(result)?.[0] : undefined;
    return finds([results, mediaResult, result], isWhole) || !!line?.includes(`"url":"${address}"`);
  }
  const isSeen = isBrowserToolName(tool) && isRecord(found) && isPublicReadUrl(found.url);
  return (isPage || isSeen) && holds([result, mediaResult], isWhole);
}

interface ToldChat {
  turns?: readonly Pick<TurnRecord, "items">[];
}

export const isToldAddress = (chat: ToldChat | null, address: string): boolean =>
  chat?.turns?.some((turn) => turn.items.some((item) => tells(item, address))) ?? false;
