import { activityText, contentText } from "./turn-text.ts";
import type { MessageItem } from "./turn-text.ts";
import { textStart } from "./values.ts";

const maxPreviewLength = 140;
const maxNameLength = 120;

/** `[text](address)`, whose address may hold pairs of parentheses. */
const linkPattern = String.raw`\[([^\][]*)\]\([^()]*(?:\([^()]*\)[^()]*)*\)`;
const images = new RegExp(`!${linkPattern}`, "g");
const links = new RegExp(linkPattern, "g");
const fences = /```[\w-]*(?:\r?\n)?/g;
const lineMarkers = /^ {0,3}(?:#{1,6}[ \t]+|>[ \t]*|[-*+][ \t]+|\d+\.[ \t]+)/gm;

/** The line under the head of a table, and the bars around and between cells. */
const tableRules = /^ {0,3}\|?(?:[ \t]*:?-+:?[ \t]*\|)+[ \t:-]*$/gm;
const tableRows = /^ {0,3}\|.*\|[ \t]*$/gm;

/** A Markdown text without its marks; those in names and code stay ("user_data.json"). */
export function withoutMarks(markdown: string): string {
  return markdown
    .replace(fences, " ")
    .replace(images, "$1")
    .replace(links, "$1")
    .replace(lineMarkers, "")
    .replace(tableRules, "")
    .replace(tableRows, (row) => row.replaceAll("|", " "))
    .split("`")
    .map((part, index) =>
      index % 2 === 1 ? part : part.replace(/[*~]|(?<!\w)_+|(?<!_)_+(?!\w)/g, ""),
    )
    .join("");
}

/** The beginning of a Markdown text as one plain line. */
export function markdownToPlainText(markdown: string): string {
  const text = withoutMarks(markdown).replace(/\s+/g, " ").trim();
  return text.length > maxPreviewLength ? `${textStart(text, maxPreviewLength - 1)}…` : text;
}

interface PreviewItem extends MessageItem {
  attachments?: readonly { name: string; kind?: string }[] | undefined;
}

export interface PreviewTurn {
  status?: string | undefined;
  startedAt?: string | undefined;
  completedAt?: string | undefined;
  items?: readonly PreviewItem[] | undefined;
}

/** What the list of chats shows of the newest message. */
export interface MessagePreview {
  text: string;
  role: "assistant" | "user";
  kind: "text" | "image" | "file";
  at: string | undefined;
  status: string | undefined;
}

type Shown = Pick<MessagePreview, "text" | "role" | "kind">;

export function lastAgentText(turns: readonly PreviewTurn[]): MessagePreview | undefined {
  for (const turn of turns.toReversed()) {
    const { status, startedAt, completedAt, items = [] } = turn;
    const answer = agentText(items) ?? agentFile(items);
    if (answer) return { ...answer, at: completedAt ?? startedAt, status };
    const question = userMessage(items);
    if (question) return { ...question, at: startedAt, status };
  }
  return undefined;
}

function agentText(items: readonly PreviewItem[]): Shown | undefined {
  const texts = items
    .filter(({ type }) => type === "agentMessage")
    .map((item) => activityText({ ...item, text: item.text || contentText(item.content) }));
  const text = markdownToPlainText(texts.join(" "));
  return text ? { text, role: "assistant", kind: "text" } : undefined;
}

const fileTypes = ["generatedImage", "imageView", "imageGeneration", "fileChange"];

function agentFile(items: readonly PreviewItem[]): Shown | undefined {
  const item = items.find(({ type = "" }) => fileTypes.includes(type));
  const kind = item?.type === "fileChange" ? "file" : "image";
  return item && { text: "", role: "assistant", kind };
}

function userMessage(items: readonly PreviewItem[]): Shown | undefined {
  for (const item of items.filter(({ type }) => type === "userMessage")) {
    const written = [item.displayText, item.text].find((text) => text?.trim());
    const text = markdownToPlainText(written ?? contentText(item.content));
    if (text) return { text, role: "user", kind: "text" };
    const attachment = item.attachments?.[0];
    if (attachment) {
      const kind = attachment.kind === "image" ? "image" : "file";
      return { text: textStart(attachment.name, maxNameLength), role: "user", kind };
    }
  }
  return undefined;
}

const requestPhrase = new RegExp(
  "^(?:(?:请问|帮我(?:看下|看看|查下|解释下|分析下|梳理下)?|请(?:帮我|解释|说明|分析)?|我想(?:问一下|知道|了解)?) *|" +
    "(?:can you|could you|please|what is|what are|what's|how to|how do i|how does|why is|why does) +)",
  "i",
);
const questionEndings = [
  "有哪些",
  "是什么",
  "有什么区别",
  "怎么实现",
  "怎么办",
  "好不好",
  "可以吗",
  "呢",
  "吗",
];
const punctuation = "？?！!。.,，;；:：".split("");

/** Cuts every one of `endings` from the end, as often as they stand there. */
function withoutEndings(text: string, endings: readonly string[]): string {
  let length = text.length;
  const endingAt = (end: number) => endings.find((ending) => text.endsWith(ending, end));
  for (let ending = endingAt(length); ending; ending = endingAt(length)) length -= ending.length;
  return text.slice(0, length);
}

function shortened(text: string, length: number): string {
  return text.length > length ? `${textStart(text, length).trimEnd()}…` : text;
}

const oneLine = (text: string) => text.replace(/\s+/g, " ").trim();

/** A title of a few words for a side chat: the given one, or what its first question is about. */
export function sideChatTitle(prompt: string, title?: string | null): string {
  const given = oneLine(title ?? "");
  if (given) return shortened(given, 36);

  const whole = prompt.trim();
  const question = oneLine(whole.split(/[\r\n?？!！。；;]/, 1)[0] ?? "") || oneLine(whole);
  const topic = question.replace(requestPhrase, "");
  const subject = withoutEndings(withoutEndings(topic, questionEndings), punctuation).trim();
  if (!subject) return "Side chat";
  return shortened(subject, /[\u4E00-\u9FFF]/.test(subject) ? 18 : 30);
}
