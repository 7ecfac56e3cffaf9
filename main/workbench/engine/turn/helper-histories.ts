import type { TurnItem } from "@zundra/protocol/records/turn";
import { isRecord, recordsIn, textOf, trimmedText } from "@zundra/protocol/values";
import { zundraTaskItems } from "../history/step-items.ts";
import { within } from "../history/step-results.ts";
import { ZUNDRA_ACP_DIRECT_MCP_VERSION } from "../versions.ts";
import type { EngineWork } from "./engine-work.ts";
import { toolItemId } from "./tool-item.ts";

type Fields = Record<string, unknown>;

const longestName = 160;
const mostMessages = 1000;
const unreadable = "Zundra could not refresh this worker's full history.";

const finished: ReadonlySet<string | undefined> = new Set(["completed", "failed", "interrupted"]);

/** Shows helpers as the engine itself has recorded them: with their words, and with the messages that wait for them. */
export class HelperHistories {
  readonly #work: EngineWork;
  readonly #refreshing = new Map<string, Promise<void>>();
  /** What each helper has done, as far as its records were read. */
  readonly #steps = new Map<string, readonly TurnItem[]>();
  /** In the engine's order; places that it has not told yet are empty. */
  #messages: (Fields | undefined)[] = [];
  /** Those that each helper has not read yet. */
  readonly #waiting = new Map<string, readonly Fields[]>();

  constructor(work: EngineWork) {
    this.#work = work;
  }

  /** Reads one helper's records anew. Never fails: what can't be read is said at the helper. */
  refresh(conversationId: string): Promise<void> {
    if (!this.#work.helpers.has(conversationId)) return Promise.resolve();
    const running = this.#refreshing.get(conversationId);
    if (running) return running;
    const refresh = this.#refresh(conversationId).finally(() =>
      this.#refreshing.delete(conversationId),
    );
    this.#refreshing.set(conversationId, refresh);
    return refresh;
  }

  async refreshAll(): Promise<void> {
    await Promise.all(this.#work.helpers.conversations().map((id) => this.refresh(id)));
  }

  /** A part of the engine's list of messages that agents have not read yet. */
  hearMessages(update: unknown): void {
    const { pendingAgentMessages: messages, indices, totalLength } = isRecord(update) ? update : {};
    const isList = Array.isArray(messages) && Array.isArray(indices);
    const length = Number.isSafeInteger(totalLength) ? (totalLength as number) : -1;
    if (!isList || length < 0 || length > mostMessages) return;
    const all = Array.from({ length }, (_, index) => this.#messages[index]);
    for (const [place, index] of (indices as unknown[]).entries()) {
      const message: unknown = messages[place];
      const isPlace = Number.isSafeInteger(index) && (index as number) in all;
      if (isPlace && isRecord(message)) all[index as number] = message;
    }
    this.#messages = all;
    for (const id of this.#work.helpers.conversations()) {
      this.#showMessages(
        id,
        all.flatMap((message) => readMessage(message, id)),
      );
    }
  }

  /** How many messages with these words wait for a helper. */
  countMessages(conversationId: string, words: string): number {
    return (this.#waiting.get(conversationId) ?? []).filter(({ text }) => text === words).length;
  }

  addMessage(conversationId: string, message: Fields): void {
    this.#showMessages(conversationId, [...(this.#waiting.get(conversationId) ?? []), message]);
  }

  #showMessages(conversationId: string, pendingMessages: readonly Fields[]): void {
    this.#waiting.set(conversationId, pendingMessages);
    this.#work.helpers.change(conversationId, { pendingMessages });
  }

  async #refresh(conversationId: string): Promise<void> {
    const { helpers, session } = this.#work;
    try {
      const control = await session.control.open();
      const { trajectorySummaries } = await control.invoke("GetAllCascadeTrajectories", {});
      const summaries = isRecord(trajectorySummaries) ? trajectorySummaries : {};
      const summary = within(summaries, conversationId);
      const { rootConversationId: root } = within(summary, "trajectoryMetadata");
      const isOurs = typeof root !== "string" || root === session.id || helpers.has(root);
      if (!isOurs) throw new Error("This worker belongs to a different task.");
      const { steps } = await control.invoke("GetCascadeTrajectorySteps", {
        cascadeId: conversationId,
        stepOffset: 0,
        trajectoryVerbosity: "CLIENT_TRAJECTORY_VERBOSITY_FULL",
      });
      if (!this.#work.isOpen) return;
      this.#steps.set(conversationId, zundraTaskItems(conversationId, recordsIn(steps)));
      const items = this.#itemsOf(conversationId);
      helpers.change(conversationId, { ...this.#facts(conversationId, summary), items });
    } catch {
      if (this.#work.isOpen) helpers.change(conversationId, { inspectionError: unreadable });
    }
  }

  /** Its steps in their order, each with all that is known of it, and what the records don't have yet. */
  #itemsOf(conversationId: string): TurnItem[] {
    const { calls, helpers, input } = this.#work;
    const { turnId } = input;
    const known = new Map(
      calls
        .shown()
        .filter(({ callId }) => helpers.ownerOf(callId ?? "") === conversationId)
        .map((item) => [item.callId, item]),
    );
    const steps = (this.#steps.get(conversationId) ?? []).map((step) => {
      const earlier = known.get(step.callId);
      known.delete(step.callId);
      if (earlier) return merged(earlier, step);
      // The engine may record a step before the program hears of its call, and asks about it by this name.
      return step.callId ? { ...step, id: toolItemId(turnId, step.callId) } : step;
    });
    return [...steps, ...known.values()].map((item) => {
      const started = helpers.startedBy(item.callId ?? "");
      const own = helpers.conversationOf(item.callId ?? "");
      return own === undefined ? item : { ...item, ...started, items: this.#itemsOf(own) };
    });
  }

  #facts(conversationId: string, summary: Fields): Fields {
    const { helpers, session } = this.#work;
    const metadata = within(summary, "trajectoryMetadata");
    const specification = within(metadata, "subagentSpec");
    const { role } = within(metadata, "subagentDescriptor");
    const names = [specification.role, specification.typeName, role, summary.summary];
    const name = names.map(trimmedText).find(Boolean)?.slice(0, longestName);
    const { typeName, model } = specification;
    const { parentConversationId: parent } = metadata;
    const last = helpers.statusOf(conversationId);
    const status = statusIn(summary, last, session.version);
    return {
      inspectionError: undefined,
      ...(name && { name }),
      ...(typeof typeName === "string" && { role: typeName }),
      ...(typeof parent === "string" && { parentThreadId: parent }),
      ...(typeof model === "string" && { model }),
      ...(status !== last && { status }),
    };
  }
}

/** What the program has decided or seen of a call holds over a record that may be older. */
function merged(earlier: TurnItem, step: TurnItem): TurnItem {
  const item: TurnItem = { ...earlier, ...step, id: earlier.id, type: earlier.type };
  const isLate = finished.has(earlier.status) && !finished.has(step.status);
  if (earlier.status !== "declined" && !earlier.questions && !isLate) return item;
  return { ...item, ...earlier };
}

function statusIn(summary: Fields, last: string | undefined, version: string) {
  const { status, notFullyIdle, interrupted } = summary;
  const mayBeSilent = version === ZUNDRA_ACP_DIRECT_MCP_VERSION && notFullyIdle === undefined;
  const isIdle = status === "CASCADE_RUN_STATUS_IDLE" && (notFullyIdle === false || mayBeSilent);
  if (isIdle && interrupted) return "interrupted";
  if (finished.has(last)) return last;
  if (isIdle) return "completed";
  const isBusy = status === "CASCADE_RUN_STATUS_RUNNING" || status === "CASCADE_RUN_STATUS_BUSY";
  return isBusy ? "inProgress" : last;
}

function readMessage(message: Fields | undefined, recipient: string): Fields[] {
  if (message?.recipient !== recipient || message.hideFromUser) return [];
  const { id, sender, content, deliveryStrategy } = message;
  return typeof content === "string"
    ? [{ id, sender, text: textOf(content), delivery: deliveryStrategy }]
    : [];
}
