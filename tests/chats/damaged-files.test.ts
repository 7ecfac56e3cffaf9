import {
  cpSync,
  lstatSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { readOrBeginAnew } from "@zundra/system/damaged-file";
import { afterAll, beforeAll, expect, test } from "vitest";
import { GoalRunner } from "../../main/workbench/automation/goal-runner.ts";
import { ChatQueue } from "../../main/workbench/chats/chat-queue.ts";
import { ChatStore } from "../../main/workbench/chats/chat-store.ts";
import { DraftStore } from "../../main/workbench/chats/drafts/draft-store.ts";
import { ProjectStore } from "../../main/workbench/projects/project-store.ts";
import { ManualClock } from "../doubles/manual-clock.ts";

const chatId = "00000000-0000-4000-8000-000000000001";
const openChats = (root: string) => new ChatStore(root, { onProblem, clock: new ManualClock() });
const onProblem = () => {};
const openQueue = (root: string) =>
  new ChatQueue({ root, isBusy: () => true, send: () => Promise.reject(new Error()), onProblem });
const openGoals = (root: string) =>
  new GoalRunner({ root, isBusy: () => true, sendContinuation: () => Promise.reject(), onProblem });
const openDrafts = (root: string) =>
  readOrBeginAnew(join(root, "drafts.json"), onProblem, () => new DraftStore(root));

/** Whatever happens to the index, the chat's own files are whole. */
function findChat(root: string): void {
  if (!openChats(root).summary(chatId)) throw new RangeError("The chat is lost.");
}

/** Reads each state file of a program in the way that the program does. */
const readers: Record<string, (root: string) => unknown> = {
  "chats.json": findChat,
  "chats.newer-1.jsonl": findChat,
  [`chats/${chatId}/chat.json`]: (root) => openChats(root).open(chatId),
  [`chats/${chatId}/chat.newer-1.jsonl`]: (root) => openChats(root).open(chatId),
  "queued-messages.json": (root) => openQueue(root).list(),
  "projects.json": (root) => new ProjectStore(root, onProblem).list(true),
  "goals.json": (root) => openGoals(root).list(),
  "drafts.json": (root) => openDrafts(root).list("user"),
};

let folder: string;
let sound: string;
beforeAll(async () => {
  folder = mkdtempSync(join(tmpdir(), "damaged-"));
  sound = join(folder, "sound");
  mkdirSync(sound);
  const chats = openChats(sound);
  const chat = chats.create({}, chatId);
  chat.turns.push({ id: "one", status: "completed", startedAt: "", items: [] });
  chats.changed(chat);
  await chats.stop();
  openChats(sound).setFields(chatId, { title: "Changed since" }, true);
  openQueue(sound).enqueue({ chatId, text: "Queued" });
  new ProjectStore(sound, onProblem).add(folder);
  openGoals(sound).begin(chatId, { objective: "Be whole" });
  const drafts = openDrafts(sound);
  drafts.save("user", drafts.claim("user", true), { currentKey: "", entries: [] });
});
afterAll(() => rmSync(folder, { recursive: true }));

/** All ways to damage a file, by name. */
function* damages(path: string, content: Buffer): Generator<[string, () => void]> {
  const places = Array.from({ length: 60 }, (_, part) => Math.floor((content.length * part) / 60));
  for (const place of places) {
    yield [`cut at ${place}`, () => writeFileSync(path, content.subarray(0, place))];
    const flipped = Buffer.from(content);
    flipped[place] = (flipped[place] ?? 0) ^ 1;
    yield [`flipped at ${place}`, () => writeFileSync(path, flipped)];
  }
  yield ["a folder", () => mkdirSync(path)];
  yield ["a link that leads nowhere", () => symlinkSync(join(folder, "nowhere"), path)];
}

test.each(Object.keys(readers))(
  "%s is read or put aside when it is damaged, and never lost",
  async (name) => {
    const root = join(folder, "damaged");
    cpSync(sound, root, { recursive: true });
    const path = join(root, name);
    // A chat says so itself, where the user opens it.
    const mayFail = name.startsWith("chats/");
    for (const [damage, inflict] of damages(path, readFileSync(path))) {
      rmSync(path, { recursive: true, force: true });
      inflict();
      const before = contentOf(path);
      // Other kinds of errors would mean that the damage was met by chance, somewhere in the program.
      const failure = await failureOf(() => readers[name]?.(root));
      const isMet =
        failure === "" || (mayFail && ["Error", "SyntaxError", "UserError"].includes(failure));
      const kept = readdirSync(root).filter((entry) => entry.includes(".damaged-"));
      const contents = [path, ...kept.map((entry) => join(root, entry))].map(contentOf);
      expect([damage, failure, isMet, contents.includes(before)]).toEqual([
        damage,
        failure,
        true,
        true,
      ]);
      for (const entry of kept) rmSync(join(root, entry), { recursive: true });
    }
    rmSync(root, { recursive: true });
  },
);

/** The name of the error, "" for none. */
async function failureOf(work: () => unknown): Promise<string> {
  try {
    await work();
    return "";
  } catch (error) {
    return (error as Error).name;
  }
}

function contentOf(path: string): string {
  const status = lstatSync(path, { throwIfNoEntry: false });
  if (!status) return "";
  return status.isFile() ? readFileSync(path, "latin1") : String(status.mode);
}
