import { isInFlightStatus } from "@zundra/protocol/item-status";
import { withProgressNote } from "@zundra/protocol/progress-notes";
import { activityText } from "@zundra/protocol/turn-text";
import type { MessageItem } from "@zundra/protocol/turn-text";
import { isRecord } from "@zundra/protocol/values";
import { sourceCollector } from "../facts/links/source-collector.ts";
import { splitSourcesSection } from "../facts/links/split-sources.ts";
import { resolveRedirectsForCopy } from "../facts/links/source-text.ts";
import type { SourceApi, SourceRedirects } from "../facts/links/source-redirects.ts";

/** Whether an item is no business of the reader. */
export const isHiddenItem = (item: object): boolean => "hidden" in item && item.hidden === true;

export type ActivityState = "running" | "declined" | "stopped" | "failed" | "done";

interface StepItem {
  status?: string | undefined;
  error?: unknown;
  result?: unknown;
  mediaResult?: unknown;
  exitCode?: number | null | undefined;
}

const stopped = new Set(["interrupted", "cancelled", "canceled"]);

/** How a step went, or that it is still going on. */
export function activityState(item: StepItem): ActivityState {
  const { status = "" } = item;
  if (isInFlightStatus(status)) return "running";
  if (status === "declined") return "declined";
  if (stopped.has(status)) return "stopped";
  return status === "failed" || hasFailed(item) ? "failed" : "done";
}

function hasFailed({ error, result, mediaResult, exitCode }: StepItem): boolean {
  const answer = isRecord(result) ? result : {};
  const isError = answer.isError === true || answer.is_error === true;
  const holdsError = [mediaResult, answer.structuredContent].some(
    (record) => isRecord(record) && Boolean(record.error),
  );
  return Boolean(error) || isError || holdsError || Boolean(exitCode);
}

type AnswerItem = MessageItem & { phase?: string | undefined };

interface AnsweredTurn {
  items: readonly AnswerItem[];
  transport?: string | undefined;
}

function answersOf({ items: given, transport }: AnsweredTurn): string[] {
  const items = given.map((item) => withProgressNote(item, transport));
  const texts = new Map(
    items.filter(({ type }) => type === "agentMessage").map((item) => [item, activityText(item)]),
  );
  const lastStep = items.findLast(
    (item) => item.type !== "agentError" && (item.type !== "agentMessage" || texts.get(item)),
  );
  return [...texts]
    .filter(([item, text]) => text && (item.phase !== "commentary" || item === lastStep))
    .map(([, text]) => text);
}

/** What the agent answered, without the notes that it made on the way. */
export const answerTextOf = (turn: AnsweredTurn): string => answersOf(turn).join("\n\n");

/**
 * The answer as it is copied: as it is read, with the real addresses of its sources as far as they
 * are known, and these in one list at the end.
 */
export function copyTextOf(
  turn: AnsweredTurn,
  api?: SourceApi,
  redirects: SourceRedirects = new Map(),
): string {
  const { sources, addSource } = sourceCollector();
  const bodies = answersOf(turn).map((text) => {
    const answer = splitSourcesSection(text);
    for (const { label, url } of answer.sources) addSource(label, url);
    return answer.body;
  });
  const list = sources.map(({ label, url }, index) => `${index + 1}. [${label}](${url})`);
  const parts = list.length > 0 ? [...bodies, ["Sources:", ...list].join("\n")] : bodies;
  return resolveRedirectsForCopy(api, parts.filter(Boolean).join("\n\n"), redirects);
}
