import type { ChatAttachment } from "@zundra/protocol/records/attachment";
import type { ChatRecord } from "@zundra/protocol/records/chat";
import type { TurnItem, TurnRecord } from "@zundra/protocol/records/turn";
import { activityText } from "@zundra/protocol/turn-text";
import { sourceTextForTurn } from "./source-references.ts";

export type ExportFormat = "markdown" | "json";

interface ExportMessage {
  role: "user" | "assistant";
  text: string;
  at?: string;
  agent?: string;
  model?: string;
  /** `file` leads from the export to the copy, if there is one. */
  attachments?: { name: string; file?: string }[];
}

/** The visible conversation as one text. `copies` has the relative paths of copied attachments by id. */
export function renderConversationExport(
  chat: ChatRecord,
  format: ExportFormat,
  copies: ReadonlyMap<string, string> = new Map(),
): string {
  const messages = chat.turns.flatMap((turn) => describeTurn(chat, turn, copies));
  if (format === "json") {
    return `${JSON.stringify({ version: 1, title: chat.title, messages }, null, 2)}\n`;
  }
  return `# ${oneLine(chat.title)}\n\n${messages.map(renderMessage).join("\n\n")}\n`;
}

function describeTurn(
  chat: ChatRecord,
  turn: TurnRecord,
  copies: ReadonlyMap<string, string>,
): ExportMessage[] {
  const showText = sourceTextForTurn(turn.items);
  const at = turn.startedAt ? { at: turn.startedAt } : {};
  return turn.items.flatMap((item): ExportMessage[] => {
    const text = activityText(item);
    if (item.type === "userMessage") {
      return [{ role: "user", text, ...at, ...describeAttachments(item, copies) }];
    }
    if (item.type !== "agentMessage") return [];
    const agent = turn.agent ?? chat.agent ?? "zundra";
    const model = turn.model ? { model: turn.model } : {};
    return [{ role: "assistant", text: showText(text), ...at, agent, ...model }];
  });
}

function describeAttachments(item: TurnItem, copies: ReadonlyMap<string, string>) {
  if (!Array.isArray(item.attachments)) return {};
  const attachments = item.attachments.map(({ id, name }: ChatAttachment) => {
    const file = copies.get(id);
    return { name, ...(file !== undefined && { file }) };
  });
  return { attachments };
}

function renderMessage({ role, text, at, attachments = [] }: ExportMessage): string {
  const heading = `## ${role === "user" ? "You" : "Assistant"}${at ? ` · ${at}` : ""}`;
  const lines = attachments.map(({ name, file }) =>
    file === undefined
      ? `- Attachment: ${oneLine(name)}`
      : `- [${oneLine(name).replace(/[[\]\\]/g, "\\$&")}](<${encodePath(file)}>)`,
  );
  return [heading, text, lines.join("\n")].join("\n\n");
}

const oneLine = (text: string) => text.replace(/\r?\n/g, " ");
const encodePath = (path: string) => path.split("/").map(encodeURIComponent).join("/");
