import type { MessageItem } from "./turn-text.ts";

const opening = "<!--zundra:progress-->";
const closing = "<!--/zundra:progress-->";
const openingLine = new RegExp(String.raw`^${opening}[ \t]*\r?\n`);

const unfinished = ["inProgress", "interrupted", "failed"];

/** Over its SDK our agent marks in the text itself what is a note on the way, and no answer. */
export function withProgressNote<Item extends MessageItem>(
  item: Item,
  transport: string | undefined,
): Item {
  if (transport !== "sdk" || item.type !== "agentMessage") return item;
  const note = noteIn((item.text ?? "").replace(/^[\r\n]+/, "").trimEnd(), item.status);
  return note === undefined
    ? item
    : { ...item, text: note, phase: "commentary", commentaryKind: "progress" };
}

/** Nothing for a text that is no note; also while its marks are still arriving. */
function noteIn(text: string, status = ""): string | undefined {
  const isMark = text.startsWith("<!--zundra:") || unfinished.includes(status);
  if (opening.startsWith(text) && isMark) return "";
  const start = openingLine.exec(text)?.[0];
  const note = start && text.slice(start.length);
  if (!note || note.includes(opening)) return undefined;

  const end = note.indexOf(closing);
  const last = note.slice(note.lastIndexOf("\n") + 1);
  if (end < 0) {
    const isClosing = closing.startsWith(last);
    return (isClosing ? note.slice(0, note.length - last.length) : note).trim();
  }
  return last.trim() === closing && end === note.lastIndexOf(closing)
    ? note.slice(0, end).trim()
    : undefined;
}
