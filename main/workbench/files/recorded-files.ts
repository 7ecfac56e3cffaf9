import { resolve } from "node:path";
import { readDiffLines } from "@zundra/protocol/diff-lines";
import type { ChatRecord } from "@zundra/protocol/records/chat";
import type { TurnItem } from "@zundra/protocol/records/turn";
import { secretKindOf } from "@zundra/protocol/secrets";
import { isRecord, textOf, trimmedText } from "@zundra/protocol/values";
import { cleanFilePath, matchPath, nameOf } from "./path-texts.ts";

export interface RecordedFile {
  path: string;
  content: string;
}

interface RecordedChange {
  path: string;
  change: Record<string, unknown>;
  item: TurnItem;
}

/** All changes of files in a chat, the newest first. */
export function* recordedChanges({ turns, cwd = "/" }: ChatRecord): Generator<RecordedChange> {
  for (const { items } of turns.toReversed()) {
    for (const item of items.toReversed()) {
      if (item.type !== "fileChange") continue;
      const named = argumentPath(item);
      for (const change of item.changes?.length ? item.changes : [{}]) {
        const path = ("path" in change && trimmedText(change.path)) || named;
        if (path) yield { path: resolve(cwd, path), change, item };
      }
    }
  }
}

function argumentPath({ arguments: given }: TurnItem): string {
  if (!isRecord(given)) return "";
  const names = [given.file_path, given.TargetFile, given.path, given.filePath];
  return names.map(trimmedText).find(Boolean) ?? "";
}

/** A file that is gone, as the agent last wrote it whole in this chat. */
export function recordedFile(chat: ChatRecord, rawPath: string): RecordedFile | undefined {
  const wanted = cleanFilePath(rawPath);
  if (!wanted || wanted.includes("\0")) return undefined;
  let byName: RecordedFile | undefined;
  for (const { path, change, item } of recordedChanges(chat)) {
    const match = secretKindOf(nameOf(path)) ? undefined : matchPath(path, wanted);
    if (!match || (match === "name" && byName)) continue;
    const content = wholeText(change, item);
    if (content === undefined) continue;
    if (match === "whole") return { path, content };
    byName = { path, content };
  }
  return byName;
}

function wholeText(change: Record<string, unknown>, item: TurnItem): string | undefined {
  const given = isRecord(item.arguments) ? item.arguments : {};
  const text = change.content || (given.Content ?? given.CodeContent ?? given.content);
  if (typeof text === "string" && text) return text;
  return textOfBlock(given.diff_block) ?? textOfCreation(change, item);
}

/** A single block without a place holds the whole file. */
function textOfBlock(blocks: unknown): string | undefined {
  const all: unknown[] = Array.isArray(blocks) ? blocks : [blocks];
  const [block] = all;
  if (all.length !== 1 || !isRecord(block) || !Array.isArray(block.lines)) return undefined;
  if (block.start_line || block.end_line) return undefined;
  const lines = block.lines
    .filter(isRecord)
    .filter(({ action }) => action !== "LINE_ACTION_DELETE");
  return lines.length > 0 ? lines.map((line) => textOf(line.text)).join("\n") : undefined;
}

const isAdded = (line: string) => line === "" || line.startsWith("+");

/** A diff that only adds lines tells all of them. */
function textOfCreation(change: Record<string, unknown>, item: TurnItem): string | undefined {
  const diff = [change.diff, item.output].find((text) => trimmedText(text) !== "");
  if (typeof diff !== "string") return undefined;
  const kind = isRecord(change.kind) ? change.kind.type : change.kind;
  const lines = diff.split("\n");
  const isPlain = !lines.some((line) => line.startsWith("@@")) && !lines.every(isAdded);
  // Codex gives the text of a new file as it is.
  if (kind === "add" && isPlain) return diff;
  const changed = readDiffLines(diff);
  const isPart = changed.some(({ kind, body }) => kind === "del" || (kind === "ctx" && body));
  if (isPart) return undefined;
  const added = changed.filter(({ kind }) => kind === "add");
  return added.length > 0 ? added.map(({ body }) => body).join("\n") : undefined;
}
