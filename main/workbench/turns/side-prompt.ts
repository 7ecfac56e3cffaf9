import { cleanConversationTitle } from "@zundra/protocol/conversation-title";
import { textStart } from "@zundra/protocol/values";

/** An earlier message of a side thread. */
export interface SideMessage {
  role: string;
  text: string;
}

const instruction =
  "Answer this side question concisely using the supplied visible conversation and your own knowledge. Do not use tools, edit files, or start tasks. Be honest when information is unavailable.";
const titleInstruction =
  " On the very first line before your answer, output `<side_title>Concise 2-6 word title in the user's language</side_title>` followed by a newline, then write your answer.";

/** `asksTitle`: the answer is to begin with a title, since nobody else makes one. */
export function sidePrompt(question: string, history: readonly SideMessage[], asksTitle: boolean) {
  const entries = history.map(
    ({ role, text }) => `${role === "user" ? "User" : "Assistant"}: ${text}`,
  );
  const earlier =
    entries.length > 0
      ? `\n\nPrevious turns in this side question thread:\n${entries.join("\n\n")}`
      : "";
  const system = asksTitle ? instruction + titleInstruction : instruction;
  return { system, prompt: `${system}${earlier}\n\nSide question:\n${question.trim()}` };
}

const opening = "<side_title>";
const tag = /^\s*<side_title>([^]*?)<\/side_title>[ \t]*(?:\r?\n)?/i;
/** Characters after which an open title is taken for text. */
const longestTag = 120;

/** Passes an answer on as it comes, but holds back a title at its beginning. */
export class SideAnswerText {
  text = "";
  #held: string | undefined;
  readonly #onText: (delta: string) => void;
  readonly #onTitle: (title: string) => void;

  constructor(
    expectsTitle: boolean,
    onText: (delta: string) => void,
    onTitle: (title: string) => void,
  ) {
    this.#held = expectsTitle ? "" : undefined;
    this.#onText = onText;
    this.#onTitle = onTitle;
  }

  readonly add = (delta: string): void => {
    if (this.#held === undefined) {
      this.#pass(delta);
      return;
    }
    this.#held += delta;
    const start = this.#held.trimStart().toLowerCase();
    const mayBeTag = start.startsWith(opening) || opening.startsWith(start);
    if (!mayBeTag || this.#held.length > longestTag || tag.test(this.#held)) this.#release();
  };

  /** The answer is complete; `whole` counts when no piece of it ever came. */
  end(whole = ""): string {
    this.#release();
    if (this.text === "" && whole) this.text = this.#withoutTitle(whole);
    return this.text;
  }

  #release(): void {
    const held = this.#held ?? "";
    this.#held = undefined;
    this.#pass(this.#withoutTitle(held));
  }

  #withoutTitle(text: string): string {
    const match = tag.exec(text);
    if (!match) return text;
    this.#onTitle(match[1] ?? "");
    return text.slice(match[0].length);
  }

  #pass(text: string): void {
    if (!text) return;
    this.text += text;
    this.#onText(text);
  }
}

const opener = new RegExp(
  [
    "^(?:请问",
    "帮我(?:看看|看下|解释一下|分析一下|查一下|梳理一下)?",
    "请(?:帮我|解释|说明|分析)?",
    "我想(?:问一下|知道|了解)?",
    "能不能(?:告诉我|解释)?",
    "can you (?:please )?(?:explain|tell me|help me with)",
    "what (?:is|are)",
    "how (?:do i|to|does)",
    "why (?:is|does))\\s*",
  ].join("|"),
  "i",
);
const closer = /(?:有哪些|是什么|有什么区别|怎么实现|怎么办|好不好|可以吗|呢|吗)+$/;

/** A short title made from the question alone. */
export function fallbackSideChatTitle(question: string): string {
  const asked = question.trim();
  const clause = asked.split(/[\r\n?？!！。；;]/, 1)[0] ?? "";
  const core = clause
    .replace(/\s+/g, " ")
    .replace(opener, "")
    .replace(closer, "")
    .replace(/[?？!！。.,，;；:：]+$/, "")
    .trim();
  const base = cleanConversationTitle(core || clause || asked);
  const limit = /[\u4E00-\u9FFF]/.test(base) ? 18 : 34;
  if (base.length > limit) return `${textStart(base, limit).trimEnd()}…`;
  return base || textStart(asked, limit);
}
