import { existsSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { isRecord } from "@zundra/protocol/values";
import { atomicJson } from "@zundra/system/replace-file";
import { sha256 } from "@zundra/system/sha256";
import { BridgeError } from "../context.ts";

/** How the turns of a cloud chat and those of its copy here belong together. */
export interface TurnBinding {
  /** What the agents here know: items of the cloud, and the account's rules by their digest. */
  seen: Set<string>;
  /** By the cloud's turns: those of this computer, in the order in which they began. */
  turns: Map<string, string>;
}

/** The same cloud chat always has the same chat here. */
export const localChatId = (cloudChatId: string): string =>
  sha256(cloudChatId)
    .slice(0, 32)
    .replace(/^(.{8})(.{4})(.{4})(.{4})/, "$1-$2-$3-$4-");

const isText = (id: unknown) => typeof id === "string";

const fileName = "cloud-binding.json";

export function readBinding(root: string, chatId: string): TurnBinding {
  const path = join(root, fileName);
  if (!existsSync(path)) return { seen: new Set(), turns: new Map() };
  const value: unknown = JSON.parse(readFileSync(path, "utf8"));
  const { version, seen, turns, chatId: owner } = isRecord(value) ? value : {};
  const isOurs = version === 1 && owner === chatId && Array.isArray(seen) && isRecord(turns);
  if (!isOurs) throw new BridgeError("unknown_desktop_binding");
  return {
    seen: new Set(seen.filter(isText)),
    turns: new Map(
      Object.entries(turns).filter((pair): pair is [string, string] => isText(pair[1])),
    ),
  };
}

export function writeBinding(root: string, chatId: string, { seen, turns }: TurnBinding): void {
  const value = { version: 1, chatId, seen: [...seen], turns: Object.fromEntries(turns) };
  atomicJson(join(root, fileName), value);
}
