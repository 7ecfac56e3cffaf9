import { realpathSync } from "node:fs";
import type { ChatRecord } from "@zundra/protocol/records/chat";
import { isInside } from "../../files/inside.ts";
import { realPathOf } from "../../files/real-path.ts";

/**
 * The real path of a file that an agent may send to a website: one of its folder, or one that its user has given it for
 * this turn. What the chat may read besides stays on this computer.
 */
export function fileToUpload(
  path: string,
  folder: string,
  { chat, turnId }: { chat: ChatRecord | undefined; turnId: string },
): string {
  const real = realpathSync(path);
  if (!chat || isInside(realpathSync(folder), real)) return real;
  const items = chat.turns.find(({ id }) => id === turnId)?.items ?? [];
  const given = items.flatMap(({ attachments = [] }) => attachments);
  if (given.some((attachment) => realPathOf(attachment.path) === real)) return real;
  throw new Error("Upload files must belong to this workspace or the current turn.");
}
