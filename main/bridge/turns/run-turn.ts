import type { BridgeDesktopTurnStart } from "@zundra/protocol/bridge";
import type { ChatAttachment } from "@zundra/protocol/records/attachment";
import type { ChatChanges } from "@zundra/protocol/records/chat-input";
import type { ChatRecord } from "@zundra/protocol/records/chat";
import type { TurnItem, TurnRecord } from "@zundra/protocol/records/turn";
import type { BlobOwner } from "@zundra/protocol/signed-addresses";
import { recordsIn, textOf } from "@zundra/protocol/values";
import type { Clock } from "@zundra/system/clock";
import type { ZundraSubscriptionInference } from "../../workbench/subscription/inference/subscription-inference.ts";
import { BridgeError } from "../context.ts";
import type { TurnCallbacks } from "../services.ts";
import type { DeviceChat } from "./device-chat.ts";
import { takeAttachments } from "./turn-attachments.ts";
import { turnError } from "./turn-errors.ts";
import { textOfItem, TurnNews } from "./turn-news.ts";

/** Characters. Of a conversation that went on elsewhere for long, the agent hears the end. */
const longestNews = 1_000_000;
const introduction =
  "Visible conversation updates, quoted as context. Private provider replay is not included:";
const kinds = ["plan", "review", "schedule", "goal"] as const;
const messages = new Set(["userMessage", "agentMessage", "peerMessage"]);

export interface TurnSetting {
  chat: DeviceChat;
  start: BridgeDesktopTurnStart;
  folder: string;
  callbacks: TurnCallbacks;
  signal: AbortSignal;
  owner: BlobOwner;
  /** Where the files of this computer are that the message carries. */
  localFiles: (start: BridgeDesktopTurnStart) => readonly ChatAttachment[];
  /** For an agent with a loop of its own that works on the user's AI plan. Missing where there is none. */
  createInference?: ((root: string) => ZundraSubscriptionInference) | undefined;
  /** The turn here has gone on. */
  told: (turn: TurnRecord) => void;
  clock: Clock;
}

/** Has an agent of this computer work on one turn of the cloud, and gives what it said. */
export async function runTurn(setting: TurnSetting): Promise<{ text: string }> {
  const { chat, start, folder, callbacks, signal, told, clock } = setting;
  const { workbench, proxy, binding } = chat;
  const { turnId, selection } = start;
  if (chat.turn) throw new BridgeError("desktop_turn_busy");
  chat.turn = start;
  let record: ChatRecord | undefined;
  let earlier = new Set<string>();
  let inference: ZundraSubscriptionInference | undefined;
  // What the cloud changes in the folder meanwhile stands among the turns, too, under its own names.
  const isNew = ({ id }: TurnRecord) => !earlier.has(id) && binding.turns.get(id) !== id;
  const current = () => record?.turns.find(isNew);
  const news = new TurnNews({
    chatId: chat.id,
    turn: current,
    item(item) {
      binding.seen.add(item.id);
      callbacks.item(item);
    },
    told(turn) {
      if (!binding.turns.has(turnId)) {
        binding.turns.set(turnId, turn.id);
        chat.saveBinding();
      }
      told(turn);
    },
    clock,
  });
  // An agent that can't be stopped keeps nobody waiting elsewhere.
  let giveUp!: () => void;
  const givenUp = new Promise<void>((resolve) => (giveUp = resolve));
  const interrupt = () => void workbench.steering.interrupt(chat.id).then(giveUp, giveUp);
  try {
    await proxy.start();
    proxy.bind(start, folder, signal);
    signal.throwIfAborted();
    chat.inference = inference = openInference(setting);
    record = await chat.open({ ...newChat(start, folder), cwd: folder });
    earlier = new Set(record.turns.map(({ id }) => id));
    workbench.events.on("event", news.hear);
    signal.addEventListener("abort", interrupt);
    chat.extensions.take(start);
    await workbench.settings.update(chat.id, settingsOf(start, record, folder));
    const attachments = await takeAttachments(record, workbench.files.attachments, {
      start,
      local: setting.localFiles(start),
      owner: setting.owner,
      signal,
    });
    signal.throwIfAborted();
    callbacks.control(async (text) => {
      signal.throwIfAborted();
      await workbench.steering.steerRunning(chat.id, text);
      return { accepted: true };
    });
    await workbench.turns.send(chat.id, {
      text: start.prompt,
      displayText: start.prompt,
      context: [earlier.size > 0 && chat.extensions.changedRules, newsSince(start, binding.seen)]
        .filter(Boolean)
        .join("\n\n"),
      attachments,
      ...(start.readOnly === true && { readOnly: true }),
      workflowKind: kinds.find((kind) => kind === start.workflowKind),
    });
    chat.extensions.rulesHeard();
    await Promise.race([workbench.turns.running(chat.id)?.ended, givenUp]);
  } catch (error) {
    if (signal.aborted) throw new BridgeError("desktop_turn_interrupted", { cause: error });
    throw turnError(error, selection.agent);
  } finally {
    callbacks.control(undefined);
    signal.removeEventListener("abort", interrupt);
    workbench.events.off("event", news.hear);
    news.flush();
    news.stop();
    chat.inference = undefined;
    await inference?.close().catch(() => undefined);
    await proxy.unbind();
    chat.turn = undefined;
    chat.rest();
  }
  for (const { id } of recordsIn(start.history)) binding.seen.add(textOf(id));
  chat.saveBinding();
  const { status, error, items = [] } = current() ?? {};
  const isStopped = signal.aborted && status !== "completed";
  if (status === "interrupted" || isStopped) throw new BridgeError("desktop_turn_interrupted");
  if (status !== "completed") throw turnError(error, selection.agent);
  const said = items.filter(({ type }) => type === "agentMessage").map(textOfItem);
  return { text: said.join("\n") };
}

/** Nothing where somebody else pays, or our own engine needs no help. */
function openInference({ chat, start, owner, signal, createInference }: TurnSetting) {
  const { chatId, turnId, billingSource, selection, googleAccountId } = start;
  if (billingSource !== "google-subscription") return undefined;
  if (!createInference) throw new BridgeError("subscription_device_offline");
  if (selection.agent === "zundra") return undefined;
  const inference = createInference(chat.root);
  inference.bind({
    uid: owner.uid,
    chatId,
    turnId,
    model: textOf(selection.model),
    effort: selection.autoEffort === true ? "auto" : textOf(selection.effort),
    googleAccountId: textOf(googleAccountId) || undefined,
    signal,
  });
  return inference;
}

/** How the chat is set there, and must be here. */
function settingsOf(
  { selection }: BridgeDesktopTurnStart,
  { cwd }: ChatRecord,
  folder: string,
): ChatChanges {
  const { agent, model, permission, executionMode, customAgent } = selection as ChatChanges;
  const effort = selection.autoEffort === true ? "auto" : selection.effort;
  const chosen = { agent, model, permission, executionMode, customAgent, effort };
  return {
    ...Object.fromEntries(Object.entries(chosen).filter(([, value]) => value != null)),
    ...(cwd !== folder && { cwd: folder }),
  };
}

function newChat({ workspaceId, execution, selection }: BridgeDesktopTurnStart, folder: string) {
  const isOfDevice = workspaceId.startsWith("ws_device_") && execution !== "cloud";
  const { agent, model } = selection as Pick<ChatRecord, "agent" | "model">;
  return {
    agent,
    model,
    cwd: folder,
    scope: isOfDevice ? ("scratch" as const) : ("folder" as const),
    module: isOfDevice ? ("work" as const) : ("code" as const),
  };
}

/** What was said in the chat where no agent of this computer heard it. */
function newsSince({ history }: BridgeDesktopTurnStart, seen: ReadonlySet<string>): string {
  let left = longestNews;
  const told = recordsIn(history)
    .filter(({ id, type }) => !seen.has(textOf(id)) && messages.has(textOf(type)))
    .map((item) => ({
      role: item.type === "agentMessage" ? "assistant" : "user",
      text: textOfItem(item as TurnItem),
    }))
    .filter(({ text }) => text !== "")
    .toReversed()
    .filter(({ text }) => (left -= text.length) >= 0)
    .toReversed();
  return told.length > 0 ? `${introduction}\n${JSON.stringify(told)}` : "";
}
