import type { Translate } from "@zundra/localization/strings";
import { isInFlightStatus } from "@zundra/protocol/item-status";
import { isPeerToolName } from "@zundra/protocol/tool-names";
import { isRecord } from "@zundra/protocol/values";
import { pathDisplayLabel } from "../../facts/paths/path-labels.ts";
import {
  isImagePath,
  parsePathLineRange,
  shortenUuidName,
  toolLineRange,
  toolSourceHost,
} from "../../facts/paths/tool-paths.ts";
import type { LineRange } from "../../facts/paths/tool-paths.ts";
import {
  firstText,
  parseToolCall,
  separateWords,
  shortToolName,
  splitToolName,
  toolDisplayName,
  truncateText,
} from "../../facts/tools/tool-call.ts";
import type { ParsedToolCall } from "../../facts/tools/tool-call.ts";
import { isInternalServer } from "../../facts/tools/tool-catalog.ts";
import { toolIconName } from "../../facts/tools/tool-icons.ts";
import { toolKindIcons, toolKindOf } from "../../facts/tools/tool-kinds.ts";
import type { ToolKind } from "../../facts/tools/tool-kinds.ts";
import type { ToolActivity, ToolActivityItem } from "./activity-records.ts";
import { imageToolActivity } from "./image-activity.ts";
import { definitionActivity } from "./media-definitions.ts";
import { directoryListingOf, findResultSummary } from "./listings.ts";
import { readRangeOf } from "./read-range.ts";
import { serviceResultOf } from "./result-text.ts";
import { skillReadReference } from "./skill-read.ts";
import { surfaceActivity } from "./surface-activity.ts";
import { toolDetail, toolQuery, toolSummaryText, toolTarget } from "./tool-target.ts";
import { valueRows, valueText } from "./value-rows.ts";

const maxFields = 8;

/** A call as it is read: with its kind, and the file or folder that it is about. */
interface KnownCall extends ParsedToolCall {
  kind: ToolKind;
  target: string;
}

const maxTextLength = 200;
const maxBadgeLength = 48;

/** What the transcript says of a tool call, on one line. Paths are told relative to `root`. */
export function describeToolActivity(
  item: ToolActivityItem,
  t: Translate,
  root?: string,
): ToolActivity {
  const parsed = parseToolCall(item);
  const activity =
    imageToolActivity(item, t, parsed) ??
    surfaceActivity(item, t, parsed) ??
    definitionActivity(item, t, root) ??
    toolActivity(item, parsed, t, root);
  const { title, subtitle, badge } = activity;
  return {
    ...activity,
    title: truncateText(title, maxTextLength),
    subtitle: truncateText(subtitle, maxTextLength),
    ...(badge && { badge: truncateText(badge, maxBadgeLength) }),
  };
}

function toolActivity(
  item: ToolActivityItem,
  parsed: ParsedToolCall,
  t: Translate,
  root: string | undefined,
): ToolActivity {
  const { rawName, rawServer, args } = parsed;
  const givenKind = toolKindOf(rawName);
  const target = toolTarget(args, givenKind);
  const kind = givenKind === "read" && isImagePath(target) ? "viewImage" : givenKind;
  const call = { rawName, rawServer, args, kind, target };
  const badge = badgeOf(item, call, t);
  return {
    title: titleOf(item, call, t),
    subtitle: valueText(subtitleOf(item, call, t, root)),
    icon: kind === "tool" ? toolIconName(rawName) : toolKindIcons[kind],
    ...(badge && { badge }),
    fields: () => valueRows(args, t, maxFields),
    ...ownActivity(item, call, t),
  };
}

function subtitleOf(
  item: ToolActivityItem,
  call: KnownCall,
  t: Translate,
  root: string | undefined,
): string {
  const { args, kind, rawName, target } = call;
  if (!target) {
    const detail = truncateText(toolDetail(item, call, t) || toolSummaryText(item, call), 88);
    return detail || (kind === "tool" || kind === "command" ? toolDisplayName(rawName) : "");
  }
  const isImage = isImagePath(target);
  const path = isImage ? parsePathLineRange(target).path : target;
  const { short } = pathDisplayLabel(path, root);
  const label = isImage ? shortenUuidName(short) : short;
  const query = truncateText(toolQuery(args), 56);
  if (query) return `${query} · ${label}`;
  return (label === "Workspace" && toolSummaryText(item, call)) || label;
}

const lineBadge = ({ start, end }: LineRange) => `L${start}${end === undefined ? "" : `–${end}`}`;

function badgeOf(item: ToolActivityItem, call: KnownCall, t: Translate): string | undefined {
  const { args, rawName, rawServer } = call;
  const server = rawServer || splitToolName(rawName).server;
  return (
    amountOf(item, call, t) ||
    (server && !isInternalServer(server) && toolDisplayName(server)) ||
    firstText([args.domain]) ||
    toolSourceHost(args.url ?? args.Url)
  );
}

/** How many lines, entries or matches. */
function amountOf(item: ToolActivityItem, call: KnownCall, t: Translate): string | undefined {
  const { args, kind, target } = call;
  if (kind === "read") {
    const { fullLines, range } = readRangeOf(item, target, call);
    if (fullLines !== undefined) return t("activity.readFullFile", { count: fullLines });
    return range && lineBadge(range);
  }
  const range = toolLineRange(args, target);
  if (range) return lineBadge(range);
  if (kind === "browse") {
    const { entries, isKnownList } = directoryListingOf(item, call);
    return isKnownList ? t("activity.itemsCount", { count: entries.length }) : undefined;
  }
  if (kind !== "find") return undefined;
  const { count } = findResultSummary(item, call);
  return count === undefined ? undefined : t("activity.matchesCount", { count });
}

/** What is told otherwise of skills, other chats and scheduled tasks. */
function ownActivity(
  item: ToolActivityItem,
  call: KnownCall,
  t: Translate,
): Partial<ToolActivity> | undefined {
  const { args, rawName } = call;
  const running = isInFlightStatus(item.status) ? "running." : "";
  const skill = skillReadReference(item, call);
  if (skill) {
    return { title: t(`toolAction.${running}readSkill`), subtitle: skill.name, icon: "package" };
  }
  const name = shortToolName(rawName);
  if (isPeerToolName(name)) {
    const subtitle = firstText([args.chatTitle]);
    return { title: t(`peer.activity.${name}`), subtitle, icon: "message" };
  }
  if (name !== "schedule_task") return undefined;

  const result = serviceResultOf(item);
  const task = isRecord(result.task) ? result.task : {};
  const isList = /^\s*list\s*$/i.test(firstText([result.action, args.action]));
  return {
    title: t(`toolAction.${running}scheduleTask`),
    subtitle: firstText([task.title, args.title]) || truncateText(firstText([args.prompt]), 56),
    icon: "clock",
    ...(isList &&
      Array.isArray(result.tasks) && {
        badge: t("activity.itemsCount", { count: result.tasks.length }),
      }),
  };
}

/** Tools that are told by what they did, also while they do it. */
const toolActions = new Map([
  ["web_search", "webSearch"],
  ["read_url", "readSource"],
  ["search_images", "imageSearch"],
  ["search_video", "videoSearch"],
  ["search_audio", "audioSearch"],
  ["search_places", "placesSearch"],
  ["render_chart", "chart"],
  ["render_dashboard", "dashboard"],
  ["generate_podcast", "podcast"],
  ["google_workspace", "workspace"],
  ["exit_plan_mode", "planHandoff"],
  ["enter_plan_mode", "replan"],
]);

function titleOf(item: ToolActivityItem, { kind, rawName }: KnownCall, t: Translate): string {
  const isRunning = isInFlightStatus(item.status);
  if (kind === "viewImage") return t(`operation.viewImage${viewImageState(item, isRunning)}`);
  const action = toolActions.get(separateWords(shortToolName(rawName)).toLowerCase());
  return t(action ? `toolAction.${isRunning ? "running." : ""}${action}` : `operation.${kind}`);
}

function viewImageState({ status, error, result }: ToolActivityItem, isRunning: boolean): string {
  if (isRunning) return "Running";
  if (status === "declined" || status === "interrupted") return "Action";
  const failed = status === "failed" || error || (isRecord(result) && result.isError);
  return failed ? "Failed" : "";
}
