import type { TurnItem } from "@zundra/protocol/records/turn";
import { isRecord } from "@zundra/protocol/values";
import { readCheckedFile } from "@zundra/system/read-file";
import { describeZundraSkillRead } from "../../extensions/skill-reads.ts";
import type { EngineSession } from "../session/engine-session.ts";

const largestSnapshot = 512 * 1024;

/**
 * Tells which skill the agent reads, where it reads the copy of one. What it has read stays with the item: the user
 * may change the skill later.
 */
export function withSkillRead(
  item: TurnItem,
  { home, skillSources }: Pick<EngineSession, "home" | "skillSources">,
): TurnItem {
  const described: TurnItem & { skillReference?: unknown } = describeZundraSkillRead(
    item,
    home,
    skillSources,
  );
  const { skillReference, status, result } = described;
  if (!isRecord(skillReference) || status !== "completed" || result !== undefined) return described;
  const text = textOfFile(String(skillReference.filePath));
  if (text === undefined) return described;
  return Object.assign(described, {
    result: { content: [{ type: "text", text }] },
    skillReference: { ...skillReference, readSnapshot: true },
  });
}

/** Nothing for whatever is no short text. */
function textOfFile(path: string): string | undefined {
  try {
    const text = readCheckedFile(path, { maximumBytes: largestSnapshot }).bytes.toString();
    return text.includes("\0") ? undefined : text;
  } catch {
    return undefined;
  }
}
