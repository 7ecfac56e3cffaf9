/**
 * Makes the transport that the program's bridge script builds the page's object from. Runs in the
 * page's own world, in the top frame, before any script of the page.
 */
import type { BlockingCall, BridgeFacts, FromPage, Outcome, ToBridge } from "./messages.ts";
import { pack, unpack } from "./packed-values.ts";
import { openLine } from "./private-line.ts";
import type { PageTransport } from "./transport.ts";

/** The text around this script brings these two. */
declare const facts: BridgeFacts;
/** Halts the page until the main process has found the path of the file. */
declare const halt: (file: File) => string;

type Listener = (...payload: unknown[]) => void;

const { parse, stringify } = JSON;
const line = openLine();

/**
 * In characters. The browser writes each that is not ASCII as six, and the main process can't read
 * more than 536 million.
 */
const longestMessage = 80_000_000;

function write(message: FromPage | Omit<BlockingCall, "token">): string {
  const text = stringify(message);
  if (text.length > longestMessage) throw new Error("The call is too large.");
  return text;
}

let lastId = 0;
const waiting = new Map<number, (outcome: Outcome) => void>();
const listeners = new Map<string, Set<{ listener: Listener }>>();
/** What came in answer while the page stood still. */
let answer = "";
/** Came before the answer that they belong to. */
let texts: string[] = [];

function emit(channel: string, payload: unknown[]): void {
  for (const { listener } of listeners.get(channel) ?? []) {
    try {
      listener(...payload);
    } catch (error) {
      // One listener's fault must not keep the event from the others.
      reportError(error);
    }
  }
}

/** Puts the texts that came before an answer into their places. */
function complete(outcome: Outcome, places: readonly (string | null)[] = []): Outcome {
  const found = texts;
  if (places.length > 0) texts = [];
  const { value } = outcome as { value?: Record<string, unknown> };
  for (const [at, place] of places.entries()) {
    if (place === null) return { value: found[at] };
    if (value) value[place] = found[at];
  }
  return outcome;
}

line.listen("to-bridge", (text) => {
  const message = parse(text) as ToBridge;
  if (message.kind === "event") {
    emit(message.channel, unpack(message.payload));
    return;
  }
  const settle = waiting.get(message.id);
  waiting.delete(message.id);
  settle?.(complete(message.outcome, message.places));
});
line.listen("text", (text) => texts.push(text));
line.listen("answer", (text) => {
  answer = text;
});

const { value: focusElement } = Object.getOwnPropertyDescriptor(HTMLElement.prototype, "focus") as {
  value: (options?: FocusOptions) => void;
};
HTMLElement.prototype.focus = function focus(options) {
  focusElement.call(this, options);
  if (!document.hasFocus()) line.send("to-shell", write({ kind: "keyboard-wanted" }));
};

function freeze<Value>(value: Value): Value {
  if (value === null || !["object", "function"].includes(typeof value)) return value;
  Object.values(value as object).forEach(freeze);
  return Object.freeze(value);
}

const transport: PageTransport = {
  call: (channel, args) =>
    new Promise((resolve, reject) => {
      const id = ++lastId;
      line.send("to-shell", write({ kind: "call", id, channel, args: pack(args) }));
      waiting.set(id, (outcome) => {
        if ("error" in outcome) reject(new Error(outcome.error));
        else resolve(outcome.value);
      });
    }),
  post: (channel, args) =>
    line.send("to-shell", write({ kind: "post", channel, args: pack(args) })),
  callBlocking(channel, args) {
    line.send("blocking-call", write({ channel, args: pack(args) }));
    const outcome = parse(answer) as Outcome;
    if ("error" in outcome) throw new Error(outcome.error);
    return outcome.value;
  },
  subscribe(channel, listener) {
    const entry = { listener };
    const entries = listeners.get(channel) ?? new Set();
    listeners.set(channel, entries.add(entry));
    return () => void entries.delete(entry);
  },
  pathForFile(file) {
    line.send("halt", "");
    const path = halt(file);
    line.send("moving", "");
    return path;
  },
  publish(name, value) {
    Object.defineProperty(globalThis, name, { value: freeze(value), enumerable: true });
  },
  arguments: facts.arguments,
  platform: facts.platform,
};

export default freeze(transport);
