import { type DeviceHistory, deviceHistory } from "@zundra/protocol/device-history";
import { canonicalAgentId } from "@zundra/protocol/engine-identity";
import type { ChatRecord } from "@zundra/protocol/records/chat";
import type { TurnRecord } from "@zundra/protocol/records/turn";
import { activityText } from "@zundra/protocol/turn-text";
import { sha256 } from "@zundra/system/sha256";

const longestText = 8 * 1024 * 1024;
const unfinished = ["starting", "inProgress", "waiting", "queued"];

/**
 * What the user and the agents said in a chat of this device. Nothing else of it travels: no calls of tools, no files.
 * An unchanged chat always gives the same.
 */
export function visibleDeviceHistory(chat: ChatRecord): DeviceHistory {
  const isActive = chat.status === "running" || chat.status === "waiting";
  if (isActive || chat.turns.some(({ status }) => unfinished.includes(status))) {
    throw new Error("Finish the active turn before copying this chat.");
  }
  const { title, createdAt, permission = "ask", executionMode, turns } = chat;
  const history = deviceHistory.parse({
    version: 1,
    // A backslash and a digit, as all devices write it.
    source: sha256(`Zundra device chat\\0${chat.id}`),
    title,
    createdAt,
    ...answering(chat),
    permission,
    executionMode,
    turns: turns.flatMap((turn) => visibleTurn(chat, turn)),
  });
  if (Buffer.byteLength(JSON.stringify(history)) > longestText) {
    throw new Error("This chat is too large for a single history transfer.");
  }
  return history;
}

type Chosen = Pick<ChatRecord, "agent" | "model" | "effort">;

/** Old chats and turns don't say all of it. */
const answering = ({ agent, model = "", effort = "auto" }: Chosen) => ({
  agent: canonicalAgentId(agent ?? "zundra"),
  model,
  effort,
});

function visibleTurn(chat: ChatRecord, turn: TurnRecord): object[] {
  const messages = turn.items.flatMap((item) => {
    const { type } = item;
    const text = type === "userMessage" || type === "agentMessage" ? activityText(item) : "";
    return text ? [{ type, text }] : [];
  });
  if (messages.length === 0) return [];
  const { status, startedAt, completedAt } = turn;
  if (!["completed", "failed", "interrupted"].includes(status)) {
    throw new Error("This device chat contains an unresolved turn.");
  }
  const { agent = chat.agent, model = chat.model, effort = chat.effort } = turn;
  return [{ status, startedAt, completedAt, ...answering({ agent, model, effort }), messages }];
}
