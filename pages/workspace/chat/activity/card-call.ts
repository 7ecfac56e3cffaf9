import type { Translate } from "@zundra/localization/strings";
import { isRecord } from "@zundra/protocol/values";
import { structuredContentOf } from "@zundra/protocol/tool-results";
import { parseJson, parseToolCall, shortToolName } from "../../facts/tools/tool-call.ts";
import type { ParsedToolCall } from "../../facts/tools/tool-call.ts";
import { toolKindOf } from "../../facts/tools/tool-kinds.ts";
import type { ToolKind } from "../../facts/tools/tool-kinds.ts";
import { mediaResultOf } from "./media/media-result.ts";
import type { Fields, MediaItem, MediaResult } from "./media/media-result.ts";
import { partTexts } from "./result-text.ts";
import { toolResultView } from "./tool-result-view.ts";
import type { ToolResultView } from "./tool-result-view.ts";
import { toolSummaryText, toolTarget } from "./tool-target.ts";

/** A call of a turn, as its row and its card read it. */
export interface CardItem extends MediaItem {
  id: string;
  startedAt?: string | undefined;
}

/** Where a card stands. */
export interface CardPlace {
  chatId: string;
  turnId?: string | undefined;
  cwd?: string | undefined;
  /** Called when something in the card has changed its height by loading. */
  onImageLoad?: (() => void) | undefined;
}

/** A call with all that decides which card shows it. */
export interface CardCall extends ParsedToolCall {
  item: CardItem;
  place: CardPlace;
  t: Translate;
  /** Its name without a server of ours. */
  name: string;
  kind: ToolKind;
  result: unknown;
  view: ToolResultView;
  media: MediaResult | undefined;
  /** The data that it answered. */
  data: Fields | undefined;
  /** The file or folder that it is about. */
  target: string;
  /** One line that says what it was for. */
  summary: string;
  /** What it answered in words, unless only the agent can read that or the summary says it. */
  text: string;
}

/** What a call answered, in the one form that all agents' answers can have. */
export const answerOf = ({ result, contentItems }: CardItem): unknown =>
  result ?? (contentItems === undefined ? undefined : { contentItems });

export function cardCallOf(item: CardItem, place: CardPlace, t: Translate): CardCall {
  const parsed = parseToolCall(item);
  const kind = toolKindOf(parsed.rawName);
  const result = answerOf(item);
  const view = toolResultView(result, t);
  const summary = toolSummaryText(item, parsed);
  const told = view.text === t("operation.resultShared") ? "" : (view.text ?? "");
  return {
    ...parsed,
    item,
    place,
    t,
    name: shortToolName(parsed.rawName),
    kind,
    result,
    view,
    media: mediaResultOf(item),
    data: answeredData(result),
    target: toolTarget(parsed.args, kind),
    summary,
    text: told === summary ? "" : told,
  };
}

/** A record that an answer has as its data, or spells out in its words. */
function answeredData(result: unknown): Fields | undefined {
  const structured = structuredContentOf(result);
  if (structured) return structured;
  if (typeof result === "string") return recordIn(result);
  const record = isRecord(result) ? result : {};
  const { projects, matches, coverage, content, contentItems } = record;
  if (Array.isArray(projects) || Array.isArray(matches) || coverage !== undefined) return record;
  const texts = partTexts(content ?? contentItems, ["text", "inputText", "output_text"]);
  return texts.map(recordIn).find((found) => found !== undefined);
}

function recordIn(text: string): Fields | undefined {
  const value = parseJson(text, "{");
  return isRecord(value) ? value : undefined;
}
