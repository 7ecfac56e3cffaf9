import type { Translate } from "@zundra/localization/strings";
import { pathBaseName } from "@zundra/protocol/paths";
import type { TurnItem, TurnRecord } from "@zundra/protocol/records/turn";
import { isRecord } from "@zundra/protocol/values";
import { blocksPlainText } from "../../../content/markdown/plain-text.ts";
import { answerTextOf, isHiddenItem } from "../../../content/turn-text.ts";
import { itemDiffText, parseUnifiedDiff } from "../../../facts/changes/unified-diff.ts";
import { friendlyErrorText } from "../../../facts/errors/error-feedback.ts";
import { parseMarkdown } from "../../../facts/markdown/parse-markdown.ts";
import { pathDisplayLabel } from "../../../facts/paths/path-labels.ts";
import { commandLineText } from "../../../facts/tools/command-line.ts";
import { firstText } from "../../../facts/tools/tool-call.ts";
import type { IconName } from "../../../kit/icons/icon.tsx";
import { describeToolActivity } from "../../activity/tool-activity.ts";
import { isTurnRunning, messageTextOf, summaryTextOf } from "../turn/turn-items.ts";
import { imagePathOf } from "../turn/turn-pieces.ts";

/** What came of a turn, in one line. */
export interface DigestFooter {
  kind: "diff" | "artifact" | "tool";
  icon: IconName;
  label: string;
  title: string;
  added?: number;
  removed?: number;
}

/** A turn in a few words. */
export interface TurnDigest {
  id: string;
  /** From 0. */
  index: number;
  prompt: string;
  snippet: string;
  bookmarked: boolean;
  footer: DigestFooter | undefined;
}

interface DigestPlace {
  index: number;
  cwd: string | undefined;
  t: Translate;
}

export function turnDigest(turn: TurnRecord, place: DigestPlace): TurnDigest {
  const { index, t } = place;
  const said = turn.items.filter(({ type }) => type === "userMessage");
  const done = turn.items.filter((item) => item.type !== "userMessage" && !isHiddenItem(item));
  const attachments = said.flatMap((item) => item.attachments ?? []);
  const prompt =
    said.map(messageTextOf).join(" ").replace(/\s+/g, " ").trim() ||
    attachments.map(({ name }) => name).join(", ") ||
    t("turn.promptFallback", { index: index + 1 });
  return {
    id: turn.id,
    index,
    prompt,
    snippet: snippetOf(turn, done, t),
    bookmarked: turn.bookmarked === true,
    footer:
      changesFooter(done, place) ??
      imageFooter(done) ??
      namedFooter(answerTextOf(turn)) ??
      attachmentFooter(attachments) ??
      toolFooter(done, place),
  };
}

/** More than the card can show. */
const mostText = 4000;

function plainText(text: string): string {
  const tokens = parseMarkdown(text.slice(0, mostText));
  const prose = blocksPlainText(tokens.filter(({ type }) => type !== "code"));
  return prose || blocksPlainText(tokens);
}

function snippetOf(turn: TurnRecord, done: readonly TurnItem[], t: Translate): string {
  const answer = plainText(answerTextOf(turn));
  if (answer) return answer;
  if (isTurnRunning(turn)) return t(done.length > 0 ? "turn.working" : "turn.thinking");
  if (turn.error) return friendlyErrorText(turn.error, t);
  const thought = done.find(({ type }) => type === "reasoning");
  const stopped = turn.status === "interrupted" ? t("turn.stopped") : "";
  return (thought && plainText(summaryTextOf(thought))) || stopped;
}

function changesFooter(
  items: readonly TurnItem[],
  { cwd, t }: DigestPlace,
): DigestFooter | undefined {
  const changes = items
    .filter(({ type }) => type === "fileChange")
    .flatMap((item) => (item.changes ?? []).map((change) => ({ item, change })));
  if (changes.length === 0) return undefined;
  const paths = new Set(
    changes.map(({ change }) => pathDisplayLabel(change.path, cwd).display || change.path),
  );
  const diffs = changes.map(({ item, change }) =>
    parseUnifiedDiff(itemDiffText(change, item), change.path),
  );
  const [only = ""] = paths;
  return {
    kind: "diff",
    icon: "fileDiff",
    label:
      paths.size === 1 ? pathBaseName(only) : t("activity.filesChanged", { count: paths.size }),
    title: [...paths].join(", "),
    added: diffs.reduce((sum, { added }) => sum + added, 0),
    removed: diffs.reduce((sum, { removed }) => sum + removed, 0),
  };
}

const artifact = (icon: IconName, title: string): DigestFooter => ({
  kind: "artifact",
  icon,
  label: pathBaseName(title) || title,
  title,
});

function imageFooter(items: readonly TurnItem[]): DigestFooter | undefined {
  const path = items.map(imagePathOf).find((found) => found !== undefined);
  return path === undefined ? undefined : artifact("image", path);
}

const extensions =
  "xlsx|xls|csv|pdf|docx|doc|pptx|ppt|png|jpg|jpeg|webp|gif|svg|html|json|md|zip|py|ts|tsx|js|mjs|sql";
const fileName = new RegExp(
  String.raw`(?<=^|[\s${"`"}'"([（])([^\s${"`"}'"()[\]<>（），,。:：;；]+\.(?:${extensions}))` +
    String.raw`(?=$|[\s${"`"}'")\]）,，。:：;；])`,
  "i",
);

/** A file that the answer speaks of, one that it links to first. */
function namedFooter(answer: string): DigestFooter | undefined {
  const linked = /\]\(([^)\s]+)\)/.exec(answer)?.[1] ?? "";
  const name = fileName.exec(linked)?.[1] ?? fileName.exec(answer)?.[1];
  if (!name) return undefined;
  return artifact(/\.(?:png|jpe?g|webp|gif|svg)$/i.test(name) ? "image" : "file", name);
}

function attachmentFooter(
  attachments: readonly { name: string; kind: "file" | "image" | "folder" }[],
): DigestFooter | undefined {
  const first = attachments.find(({ name }) => name !== "");
  return first && { ...artifact(first.kind, first.name), label: first.name };
}

const tool = (icon: IconName, label: string, title = label): DigestFooter => ({
  kind: "tool",
  icon,
  label,
  title,
});

function toolFooter(items: readonly TurnItem[], { cwd, t }: DigestPlace): DigestFooter | undefined {
  const commands = items.filter(({ type }) => type === "commandExecution");
  const [command = ""] = commands.map((item) => commandLineText(item.command));
  if (command) {
    const line = command.replace(/\s+/g, " ");
    const label = commands.length > 1 ? t("turn.commandsRun", { count: commands.length }) : line;
    return tool("terminal", label, command);
  }
  const search = items.find(({ type }) => type === "webSearch");
  if (search) {
    const domain = isRecord(search.arguments) ? search.arguments.domain : undefined;
    const query = firstText([search.query, ...(search.queries ?? []), domain]);
    return tool("globe", query || t("activity.webSearch"));
  }
  const call = items.find(({ type }) => type === "mcpToolCall" || type === "dynamicToolCall");
  if (call) {
    const { icon, title, subtitle } = describeToolActivity(call, t, cwd);
    return tool(icon, [title, subtitle].filter(Boolean).join(" · "));
  }
  const hasPlan = items.some(({ type }) => type === "plan");
  return hasPlan ? tool("listCheck", t("activity.plan")) : undefined;
}
