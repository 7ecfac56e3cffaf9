import type { ChatRecord } from "@zundra/protocol/records/chat";
import type { WorkbenchEvent } from "@zundra/protocol/records/events";
import type { TurnItem, TurnRecord } from "@zundra/protocol/records/turn";
import { flushSync } from "react-dom";
import { DesktopWorkspaceShell } from "../workspace/frame/desktop-workspace-shell.tsx";
import { mountWorkspace } from "../workspace/frame/start/mount-workspace.tsx";
import type { WorkspaceApi } from "../workspace/store/workspace-api.ts";
import { mixedAnswer } from "./mixed-answer.ts";
import "../workspace/kit/base.css";
import "../workspace/kit/controls.css";

const minutesAgo = (minutes: number) => new Date(Date.now() - minutes * 60_000).toISOString();

const rows = Array.from({ length: 5000 }, (_none, index) => ({
  id: `chat-${index}`,
  threadId: null,
  title: `Chat ${index}`,
  createdAt: minutesAgo(index * 30 + 20),
  updatedAt: minutesAgo(index * 30),
  archived: false,
  pinned: false,
  status: "idle" as const,
  scope: "scratch" as const,
  module: "work" as const,
  turnCount: 500,
  scheduledTaskCount: 0,
  hasSavedDraft: false,
}));

const answer = mixedAnswer(1500);
const output = "Station 4 was heard 12 seconds ago.\n".repeat(60);

/** The last one is still being answered, in the first chat. */
function makeTurn(chatId: string, index: number, steps = 4): TurnRecord {
  const isRunning = chatId === "chat-0" && index === 499;
  const status = isRunning ? "inProgress" : "completed";
  const content = [{ type: "text", text: `Question ${index} of ${chatId}` }];
  const commands = Array.from({ length: steps }, (_none, number): TurnItem => ({
    id: `command-${number}`,
    type: "commandExecution",
    status: "completed",
    command: `python3 tools/check.py ${number}`,
    aggregatedOutput: output,
  }));
  return {
    id: `${chatId} turn-${index}`,
    status,
    startedAt: minutesAgo(500 - index),
    items: [
      { id: "question", type: "userMessage", content },
      ...commands,
      { id: "answer", type: "agentMessage", status, text: isRunning ? "" : answer },
    ],
  };
}

/** A chat of 5 MB. */
function readChat(chatId: string): ChatRecord {
  const row = rows.find(({ id }) => id === chatId);
  if (!row) throw new Error(`There is no ${chatId}.`);
  const { turnCount, scheduledTaskCount: _, hasSavedDraft: _draft, ...chat } = row;
  const turns = Array.from({ length: turnCount }, (_none, index) => makeTurn(chatId, index));
  return { ...chat, status: chatId === "chat-0" ? "running" : "idle", turns };
}

const records = new Map(["chat-0", "chat-1", "chat-2"].map((id) => [id, readChat(id)]));
const nextTask = () => new Promise((resolve) => void setTimeout(resolve));
const listeners = new Set<(event: WorkbenchEvent) => void>();

/** Every part of the page that listens hears it. */
const hear = (event: WorkbenchEvent) => listeners.forEach((listener) => listener(event));

const identity = {
  status: "signed-in" as const,
  user: { uid: "ada", displayName: "Ada", email: null, emailVerified: true, photoURL: null },
  configured: true,
  appearance: "system" as const,
  appVersion: "1",
};

const api: WorkspaceApi = {
  identity: { status: async () => identity },
  chats: {
    list: async () => structuredClone(rows),
    get: async (chatId, options) => {
      // As from another process: the page goes on meanwhile, and draws.
      await new Promise((resolve) => void setTimeout(resolve, 20));
      const chat = records.get(chatId) ?? readChat(chatId);
      const turns = chat.turns.slice(-(options?.newest ?? Infinity));
      return structuredClone({ chat: { ...chat, turns }, turnCount: 500, requests: [] });
    },
    onEvent: (listener) => {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
  },
};
const store = mountWorkspace(api, {
  loadShell: async () => DesktopWorkspaceShell,
});

async function until(isDone: () => boolean | undefined): Promise<void> {
  while (!isDone()) await nextTask();
}

const isShown = (text: string) => document.getElementById("messages")?.textContent.includes(text);

/** Resolves when the chat is drawn and all of its turns are here. */
async function openChat(chatId: string): Promise<void> {
  await store.chats.selectChat(chatId);
  await until(() => store.getSnapshot().chat?.turns.length === 500);
  await until(() => isShown(`Question 499 of ${chatId}`));
}

/** The middle of what each took, in milliseconds of script. */
async function middleTime(times: number, change: (turn: number) => void): Promise<number> {
  const all: number[] = [];
  for (let turn = 0; turn < times; turn += 1) {
    const start = performance.now();
    flushSync(() => change(turn));
    all.push(performance.now() - start);
    await nextTask();
  }
  return all.toSorted((a, b) => a - b)[times >> 1] ?? Infinity;
}

async function keyPressTime(): Promise<number> {
  await openChat("chat-0");
  const field = document.querySelector<HTMLTextAreaElement>(".composer textarea");
  field?.focus();
  const before = store.getSnapshot().draft.length;
  const time = await middleTime(50, () => document.execCommand("insertText", false, "x"));
  if (store.getSnapshot().draft.length !== before + 50) throw new Error("Nobody took the text.");
  return time;
}

let streamed = "";

async function streamedTime(): Promise<number> {
  await openChat("chat-0");
  const time = await middleTime(50, (turn) => {
    const text = `Word ${turn} `;
    const grown = [{ id: "answer", field: "text" as const, at: streamed.length, text }];
    streamed += text;
    hear({ type: "turn-changed", chatId: "chat-0", turnId: "chat-0 turn-499", grown });
    // With another change the page doesn't wait for its next frame.
    store.ui.setUi({});
  });
  const item = records.get("chat-0")?.turns.at(-1)?.items.at(-1);
  if (item) item.text = streamed;
  if (!isShown("Word 49")) throw new Error("The page doesn't show the answer.");
  return time;
}

/** Presses a chat of the sidebar. */
function press(chatId: string): void {
  const title = rows.find(({ id }) => id === chatId)?.title;
  const buttons = document.querySelectorAll<HTMLElement>(".chat-row-title");
  const button = [...buttons].find(({ textContent }) => textContent === title);
  if (!button) throw new Error(`The sidebar doesn't show ${chatId}.`);
  button.focus();
  button.click();
}

/** Right behind what the page is doing, before any timer. */
const afterThis = () => scheduler.postTask(() => undefined, { priority: "user-blocking" });

const frameBegun = () =>
  new Promise<number>((resolve) => {
    requestAnimationFrame(() => resolve(performance.now()));
  });

let opened = 2;

/** From the click until a frame is drawn with the newest turns of a chat that the page doesn't know yet. */
async function openTime(): Promise<number> {
  opened += 1;
  const chatId = `chat-${opened}`;
  records.set(chatId, readChat(chatId));
  await nextTask();
  const start = performance.now();
  press(chatId);
  while (!isShown(`Question 499 of ${chatId}`)) await frameBegun();
  await afterThis();
  return performance.now() - start;
}

/**
 * What the page does for a click, and for the frame that shows what came of it, laid out and painted. That it waits
 * in between until the screen is ready isn't counted.
 */
async function timeToFrame(click: () => void): Promise<number> {
  await nextTask();
  const frame = frameBegun();
  const start = performance.now();
  click();
  await afterThis();
  const time = performance.now() - start;
  const begun = await frame;
  await afterThis();
  return time + performance.now() - begun;
}

/** The same for a chat that the page knows. */
async function returnTime(): Promise<number> {
  for (const chatId of ["chat-1", "chat-2"]) {
    await openChat(chatId);
    await until(() => document.querySelectorAll("article.turn").length === 35);
    await frameBegun();
  }
  const time = await timeToFrame(() => press("chat-1"));
  if (!isShown("Question 499 of chat-1")) throw new Error("The page doesn't show the chat.");
  return time;
}

/** From the click until the first of 400 steps are drawn. */
async function unfoldTime(): Promise<number> {
  await openChat("chat-2");
  const chat = rows.find(({ id }) => id === "chat-2");
  const turn = makeTurn("chat-2", 499, 400);
  if (chat) hear({ type: "chat-updated", chatId: chat.id, chat, turn });
  await frameBegun();
  const last = "article.is-last-turn";
  const button = document.querySelector<HTMLElement>(`${last} .steps-summary`);
  if (!button) throw new Error("The turn has no steps.");
  const time = await timeToFrame(() => button.click());
  await until(() => document.querySelectorAll(`${last} .activity`).length === 400);
  button.click();
  return time;
}

Object.assign(globalThis, { keyPressTime, streamedTime, openTime, returnTime, unfoldTime });
