import { canonicalAgentId } from "@zundra/protocol/engine-identity";
import type { ChatAttachment } from "@zundra/protocol/records/attachment";
import { type DraftEntry, draftEntrySchema } from "@zundra/protocol/records/drafts";
import { isRecord } from "@zundra/protocol/values";
import * as z from "zod/mini";
import { sha256 } from "../cache/database.ts";

/** A draft of the account, wherever it was written. */
export interface DraftCell {
  id: string;
  updatedAt: string;
  /** The window that wrote it last. */
  origin?: string | undefined;
  /** Null once the draft is deleted. */
  entry: DraftEntry | null;
}

const answerSchema = z.object({
  version: z.literal(2),
  cells: z.array(z.unknown()),
});
const cellSchema = z.object({
  id: z.string().check(z.regex(/^\w{64}$/)),
  updatedAt: z.string(),
  origin: z.optional(z.string()),
  entry: z.unknown(),
});

/** All drafts as the service answers them. One that this version can't read is left alone. */
export function readCells(answer: unknown): DraftCell[] {
  const all = answerSchema.safeParse(answer);
  if (!all.success) throw new Error("Invalid draft synchronization response");
  return all.data.cells.flatMap((each): DraftCell[] => {
    const cell = cellSchema.safeParse(each);
    if (!cell.success) throw new Error("Invalid draft synchronization cell");
    const { entry: given, ...rest } = cell.data;
    if (given === null || given === undefined) return [{ ...rest, entry: null }];
    const entry = draftEntrySchema.safeParse(withUsual(given)).data;
    return entry ? [{ ...rest, entry }] : [];
  });
}

/** The settings of a draft that comes without any. */
export const usualConfig = {
  model: "gemini-4-hydrogen",
  effort: "high",
  permission: "edit",
  scope: "scratch",
  cwd: null,
} as const satisfies DraftEntry["config"];

function withUsual(given: unknown): unknown {
  if (!isRecord(given)) return given;
  const module = String(given.key).startsWith("code:") ? "code" : "work";
  return {
    module,
    projectId: null,
    stagedChatId: null,
    agent: "zundra",
    config: usualConfig,
    ...given,
  };
}

const staysHere = ({ id }: ChatAttachment) => id.startsWith("local:");

/** A draft as other devices can use it. */
export function sharedEntry(entry: DraftEntry): DraftEntry {
  const { agent, config } = entry;
  return {
    ...entry,
    agent: canonicalAgentId(agent) as DraftEntry["agent"],
    attachments: entry.attachments.filter((file) => !staysHere(file)),
    config: {
      ...config,
      ...(config.agent && { agent: canonicalAgentId(config.agent) as DraftEntry["agent"] }),
    },
  };
}

/**
 * What the user has written there, to be compared; empty for nothing. Looking at a draft may settle its
 * agent or model anew, which is no reason to change it on other devices.
 */
export function messageOf(entry: DraftEntry | null | undefined): string {
  if (!entry) return "";
  const files = entry.attachments.filter((file) => !staysHere(file)).map(({ id }) => id);
  const isEmpty = entry.draft.trim() === "" && files.length === 0;
  return isEmpty ? "" : JSON.stringify([entry.draft, files]);
}

/** If it doesn't get into its chat, it becomes a draft again. */
export const isOnItsWay = ({ key, pending }: DraftEntry): boolean =>
  pending === true && key.includes(":pending-");

/** The draft of a chat has one place, on whichever device it is written. */
export const belongsToChat = ({ key, selected }: Pick<DraftEntry, "key" | "selected">): boolean =>
  selected !== null && key.endsWith(`:${selected}`);

export const chatCellId = (key: string): Promise<string> => sha256(`chat/${key}`);

export const newCellId = (): string =>
  (crypto.randomUUID() + crypto.randomUUID()).replaceAll("-", "");

/** Under which key a draft from elsewhere stands beside those of this window. */
export const recoveredKey = ({ id, entry }: DraftCell): string =>
  `${(entry?.key ?? "work").split(":", 1)[0]}:new:recovered-${id.slice(0, 24)}`;
