import type { TurnSubmission } from "@zundra/protocol/session";
import type { Account } from "../accounts/account.ts";
import { Refusal } from "../transport/refusal.ts";
import type { Chat } from "./chat.ts";

export interface Steering {
  text: string;
  attachmentIds: string[];
  clientMessageId: string;
  expectedTurnId?: string | undefined;
}

/** Takes a message into a chat. Whichever way it comes, and however often, it is worked on once. */
export function submit(account: Account, chatId: string, message: TurnSubmission): Chat {
  const { clientMessageId, createSession, text, displayText, replyTo, workflowKind } = message;
  const known = account.chats.list.find(chatId);
  if (!known && createSession) account.chats.add({ ...createSession, id: chatId });
  const chat = account.chats.get(chatId);
  if (chat.arrived.has(clientMessageId)) return chat;
  const attachments = [
    ...message.attachmentIds.map((id) => account.attachments.committed(chatId, id)),
    ...(message.localAttachments ?? []),
  ];
  if (chat.running) throw new Refusal(409, "session_busy");
  const { agent, model } = message.selection;
  if (account.unqualified.has(agent) || account.unqualified.has(model)) {
    throw new Refusal(409, "engine_not_qualified");
  }
  checkPayer(account, message);
  const device = deviceFor(account, chat, message);
  const turn = account.chats.send(chatId, {
    ...message.selection,
    text,
    displayText,
    workflowKind,
    attachments,
    clientMessageId,
    ...(replyTo && { replyTo }),
    billingSource: account.billingSource!,
  });
  if (device) account.bridges.giveTurn(device, chat, turn, message);
  return chat;
}

function checkPayer(
  account: Account,
  { sourceConstraint, originClientDeviceId = "" }: TurnSubmission,
) {
  const source = sourceConstraint ?? account.billingSource;
  if (!source) throw new Refusal(402, "billing_source_unavailable");
  if (source === "google-subscription" && !account.subscription.isOnline) {
    throw new Refusal(409, "subscription_device_offline");
  }
  if (source === "native-account" && !account.bridges.find(originClientDeviceId)) {
    throw new Refusal(409, "native_account_device_offline");
  }
}

/** The device that works on the message, where the cloud doesn't. */
function deviceFor(account: Account, { summary }: Chat, message: TurnSubmission) {
  const deviceId = message.targetDeviceId ?? summary.targetDeviceId;
  const isLocal = summary.storageMode === "local";
  if (message.localAttachments?.length && !deviceId && !message.originClientDeviceId) {
    throw new Refusal(409, "source_device_required");
  }
  if (isLocal && !deviceId) throw new Refusal(409, "local_workspace_requires_device");
  if (!deviceId) return undefined;
  const device = account.bridges.find(deviceId);
  if (!device) throw new Refusal(409, "device_offline");
  // Our own agent works in the cloud, and reaches the device by its tools.
  return isLocal || message.selection.agent !== "zundra" ? device : undefined;
}

/** Ends what is being worked on, wherever that is. */
export function interrupt({ bridges, chats }: Account, chat: Chat): void {
  bridges.cancelTurn(chat);
  chats.interrupt(chat.id);
}

/** Adds to what is being worked on. */
export function steer(account: Account, chat: Chat, steering: Steering): Chat {
  const { text, attachmentIds, clientMessageId, expectedTurnId } = steering;
  const known = chat.arrived.get(clientMessageId);
  if (known !== undefined && known !== text) throw new Refusal(409, "steering_changed");
  if (known !== undefined) return chat;
  const { running } = chat;
  if (!running || (expectedTurnId && expectedTurnId !== running.id)) {
    throw new Refusal(409, "steering_turn_changed");
  }
  if (running.status === "waiting") throw new Refusal(409, "steering_approval_pending");
  if (attachmentIds.length > 0) throw new Refusal(409, "steering_text_only");
  if (account.unsteerable.has(running.agent)) throw new Refusal(409, "steering_unavailable");
  account.bridges.steerTurn(chat, text);
  chat.arrived.set(clientMessageId, text);
  account.chats.item(chat.id, { id: clientMessageId, type: "userMessage", text, attachments: [] });
  return chat;
}
