import type { SessionEvent, SessionSummary } from "@zundra/protocol/session";
import { createCloudWorkspaceApi } from "../cloud/facade.ts";
import type { WorkspaceApi } from "../workspace/store/workspace-api.ts";
import { createWorkspaceController } from "../workspace/store/workspace-controller.ts";

const chatCount = 5000;
const pageLength = 200;
const origin = "https://cloud.invalid";
const time = (minute: number) => new Date(Date.UTC(2027, 0, 1) + minute * 60_000).toISOString();

const selection = { agent: "zundra", model: "auto", effort: "high" } as const;
const chats = Array.from({ length: chatCount }, (_none, index): SessionSummary => ({
  ...selection,
  permission: "edit",
  id: `chat-${index}`,
  title: `Chat ${index}`,
  status: "idle",
  turnCount: 4,
  archived: index % 10 === 9,
  pinned: false,
  unread: false,
  createdAt: time(index),
  updatedAt: time(index),
  scope: "scratch",
  workspaceId: `ws_${index}`,
}));

/** One that is being answered, with so much text already. */
const chatWith = (length: number) => ({
  seq: 1,
  chat: { ...chats[0], status: "running", turnCount: 1 },
  turns: [
    {
      ...selection,
      id: "turn",
      status: "inProgress",
      startedAt: time(0),
      items: [{ id: "answer", type: "agentMessage", text: "word ".repeat(length / 5) }],
    },
  ],
  requests: [],
});

/** The service's end of the stream. */
let socket: QuietSocket | undefined;
class QuietSocket extends EventTarget {
  static readonly OPEN = 1;
  readonly readyState = 1;
  constructor() {
    super();
    // oxlint-disable-next-line typescript/no-this-alias
    socket = this;
    setTimeout(() => this.dispatchEvent(new Event("open")));
  }
  send(text: string): void {
    if (text.includes("session.authenticate")) this.say({ type: "session.authenticated" });
  }
  say(message: object): void {
    this.dispatchEvent(new MessageEvent("message", { data: JSON.stringify(message) }));
  }
  close(): void {}
}
Object.assign(globalThis, { WebSocket: QuietSocket });

let accounts = 0;

const keptHere = { load: async () => null, save: async () => ({ saved: true as const }) };

/** A page of a new account, for which nothing is kept yet. */
async function openPage(textLength = 0, listed = chats): Promise<WorkspaceApi> {
  const uid = `ada-${performance.timeOrigin}-${accounts++}`;
  const answer = (path: string): unknown => {
    if (path.startsWith("/v1/sessions?")) {
      const from = Number(new URL(path, origin).searchParams.get("cursor"));
      const next = from + pageLength;
      const page = listed.slice(from, next);
      return { chats: page, removed: [], cursor: `${next}`, more: next < listed.length };
    }
    if (path === "/v1/sessions/chat-0") return chatWith(textLength);
    return path.endsWith("socket-ticket") ? { ticket: "ticket" } : undefined;
  };
  const request = async (_uid: string, path: string) => {
    await new Promise((resolve) => void setTimeout(resolve));
    const text = JSON.stringify(answer(path) ?? null);
    return { status: text === "null" ? 404 : 200, data: JSON.parse(text) as unknown };
  };
  const user = { uid, displayName: "Ada", email: null, emailVerified: true, photoURL: null };
  const identity = {
    status: "signed-in" as const,
    user,
    configured: true,
    appearance: "system" as const,
    appVersion: "1",
  };
  const api = createCloudWorkspaceApi({
    host: {
      identity: { status: async () => identity, onChange: () => () => {} },
      workspaceCloud: { request },
      drafts: keptHere,
    },
    service: {
      origin,
      streamOrigin: origin,
      blobHostSuffix: "",
      previewOrigin: "",
      previewSandboxOrigin: "",
      calendarHost: "",
    },
  });
  await api.identity?.status?.();
  return api;
}

/** The longest time for which nothing else had its turn, in milliseconds. */
function watchPauses(): () => number {
  const { port1, port2 } = new MessageChannel();
  let longest = 0;
  let last = performance.now();
  port1.addEventListener("message", () => {
    const now = performance.now();
    longest = Math.max(longest, now - last);
    last = now;
    port2.postMessage(null);
  });
  port1.start();
  port2.postMessage(null);
  return () => {
    port1.close();
    return longest;
  };
}

/** While 5,000 chats come in and are listed. */
async function arrivalPause(): Promise<number> {
  const stop = watchPauses();
  const api = await openPage();
  for (;;) {
    const listed = [
      ...((await api.chats?.list?.(false)) ?? []),
      ...((await api.chats?.list?.(true)) ?? []),
    ];
    if (new Set(listed.map(({ id }) => id)).size === chatCount) break;
    await new Promise((resolve) => void setTimeout(resolve, 50));
  }
  api.dispose?.();
  return stop();
}

/** Milliseconds that the page takes for each letter, when the draft is already so long. */
async function letterTime(textLength: number, isInCloud: boolean): Promise<number> {
  const api: WorkspaceApi = isInCloud ? await openPage(0, []) : { drafts: keptHere };
  const store = createWorkspaceController(api);
  await store.boot();
  const draft = "word ".repeat(textLength / 5);
  store.composer.setDraft(draft);
  const [letters, atOnce] = [1000, 20];
  let time = 0;
  for (let more = 0; more < letters; more += atOnce) {
    const begun = performance.now();
    for (let one = 1; one <= atOnce; one += 1) {
      store.composer.setDraft(draft + "x".repeat(more + one));
    }
    time += performance.now() - begun;
    // Nobody types faster than a letter is saved; the texts of a thousand would fill the memory.
    await new Promise((resolve) => void setTimeout(resolve));
  }
  store.destroy();
  api.dispose?.();
  return time / letters;
}

/** Milliseconds that a streamed word takes from the socket to the page. */
async function wordTime(textLength: number): Promise<number> {
  const api = await openPage(textLength);
  const heard: string[] = [];
  api.chats?.onEvent?.(({ type }) => {
    if (type === "turn-changed") heard.push(type);
  });
  await api.chats?.get?.("chat-0");
  api.chats?.shown?.("chat-0");
  await new Promise((resolve) => void setTimeout(resolve, 500));
  const event: SessionEvent = {
    kind: "turn.delta",
    turnId: "turn",
    itemId: "answer",
    text: "word ",
  };
  const words = 2000;
  const start = performance.now();
  for (let seq = 2; seq < words + 2; seq += 1) {
    socket?.say({ type: "session.event", seq, chatId: "chat-0", at: time(seq), event });
    await Promise.resolve();
  }
  while (heard.length < words) await new Promise((resolve) => void setTimeout(resolve));
  const taken = (performance.now() - start) / words;
  api.dispose?.();
  return taken;
}

Object.assign(globalThis, { letterTime, arrivalPause, wordTime });
