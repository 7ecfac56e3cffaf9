import { mkdirSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { TurnRecord } from "@zundra/protocol/records/turn";
import { expect, test } from "vitest";
import { ChatQueue } from "../../main/workbench/chats/chat-queue.ts";
import { ChatStore } from "../../main/workbench/chats/chat-store.ts";
import { DraftStore } from "../../main/workbench/chats/drafts/draft-store.ts";
import { ProjectStore } from "../../main/workbench/projects/project-store.ts";
import { ManualClock } from "../doubles/manual-clock.ts";
import { type Fault, onFailingDisk } from "./failing-disk.ts";

const [first, second] = [1, 2].map((number) => `00000000-0000-4000-8000-00000000000${number}`);

const onProblem = () => {};

function openProgram(root: string) {
  const chats = new ChatStore(root, { onProblem, clock: new ManualClock() });
  const queue = new ChatQueue({
    root,
    isBusy: () => true,
    send: () => Promise.reject(new Error()),
    onProblem,
  });
  const projects = new ProjectStore(root, onProblem);
  return { root, chats, queue, projects, drafts: new DraftStore(root) };
}
type Program = ReturnType<typeof openProgram>;

/** Everything that a user would miss. */
async function contentOf({ chats, queue, projects, drafts }: Program) {
  return {
    chats: await Promise.all(
      chats.summaries(true).map(async ({ id, title, turnCount }) => {
        const { turns } = await chats.open(id);
        return [title, turnCount, turns.flatMap(({ items }) => items.map(({ text }) => text))];
      }),
    ),
    queue: queue.list().flatMap(({ items }) => items.map(({ text }) => text)),
    projects: projects.list(true).map(({ name }) => name),
    drafts: drafts.list("user").map(({ text }) => text),
  };
}

const config = {
  model: "",
  effort: "high",
  permission: "ask",
  scope: "scratch",
  cwd: null,
} as const;
const draft = {
  module: "work",
  agent: "zundra",
  key: "work:new",
  selected: null,
  stagedChatId: null,
  projectId: null,
  config,
} as const;

const turn: TurnRecord = { id: "one", status: "completed", startedAt: "", items: [] };

const steps: ((program: Program) => unknown)[] = [
  ({ chats }) => chats.create({}, first),
  ({ chats }) => chats.create({}, second),
  ({ chats }) => {
    const chat = chats.get(first ?? "");
    chat.title = "Changed";
    chat.turns = [structuredClone(turn)];
    chats.changed(chat, true);
  },
  ({ chats }) => chats.flush(),
  ({ chats }) => {
    const chat = chats.get(first ?? "");
    const [turn] = chat.turns as [TurnRecord];
    const item = { id: "answer", type: "agentMessage", text: "Answer" };
    turn.items = [item];
    chats.changed(chat, true, true, { turn, items: [item] });
  },
  ({ chats }) => chats.setFields(second ?? "", { archived: true }, true),
  ({ chats }) => chats.flush(),
  ({ queue }) => queue.enqueue({ chatId: "chat", text: "Queued" }),
  ({ projects, root }) => projects.add(join(root, "chats")),
  ({ drafts }) => {
    const entries = [{ ...draft, draft: "Draft", attachments: [] }];
    const snapshot = { currentKey: draft.key, entries };
    drafts.save("user", drafts.claim("user", true), snapshot);
  },
  ({ chats }) => chats.delete(first ?? ""),
];

/** Does the steps until one fails, and tells how many it did and how often it wrote. */
async function doSteps(program: Program, fault: Fault, failAt: number) {
  let done = 0;
  const calls = await onFailingDisk(fault, failAt, async () => {
    try {
      for (const step of steps) {
        await step(program);
        done += 1;
      }
    } catch {
      // This is where the disk failed.
    }
  });
  return { done, calls };
}

async function inFolder<Result>(work: (root: string) => Promise<Result>): Promise<Result> {
  const root = mkdtempSync(join(tmpdir(), "interrupted-"));
  try {
    return await work(root);
  } finally {
    rmSync(root, { recursive: true });
  }
}

/** Lets the first call fail, then the second, … `attempt` gives the number of calls that it made. */
async function failAtEveryCall(
  attempt: (root: string, failAt: number) => Promise<number>,
): Promise<void> {
  let failAt = 0;
  while ((await inFolder((root) => attempt(root, failAt))) > failAt) failAt += 1;
}

test("killed at any write, sync or rename, the program finds the old state or the new one", async () => {
  const states = await inFolder(async (root) => {
    const program = openProgram(root);
    const found = [await contentOf(program)];
    for (const step of steps) {
      await step(program);
      found.push(await contentOf(openProgram(root)));
    }
    return found;
  });
  await failAtEveryCall(async (root, failAt) => {
    const { done, calls } = await doSteps(openProgram(root), "killed", failAt);
    const reopened = openProgram(root);
    const content = await contentOf(reopened);
    expect([states[done], states[done + 1]], `call ${failAt}`).toContainEqual(content);
    reopened.chats.create({});
    await reopened.chats.stop();
    expect(await contentOf(openProgram(root))).toEqual(await contentOf(reopened));
    expect(unfinishedFiles(root)).toEqual([]);
    return calls;
  });
});

test("a disk that is full for a moment costs nothing but the step that failed", async () => {
  await failAtEveryCall(async (root, failAt) => {
    const program = openProgram(root);
    const { calls } = await doSteps(program, "disk full", failAt);
    await program.chats.flush();
    const reopened = openProgram(root);
    const { chats } = await contentOf(reopened);
    expect(chats, `call ${failAt}`).toEqual((await contentOf(program)).chats);
    await reopened.chats.stop();
    expect(unfinishedFiles(root)).toEqual([]);
    return calls;
  });
});

/** Left by writes that didn't end, or by a deletion. */
function unfinishedFiles(root: string): string[] {
  const files = readdirSync(join(root, "chats"), { recursive: true }) as string[];
  const index = readdirSync(root).filter(
    (name) => name.startsWith("chats.") && name !== "chats.json",
  );
  return [...index, ...files.filter((name) => !/^[0-9a-f-]{36}(?:.chat\.json)?$/.test(name))];
}

test("killed while it takes over the old form of the index, the program still finds every chat", async () => {
  const row = { title: "Old", createdAt: "", updatedAt: "", archived: false, turns: [] };
  const index = { version: 1, chats: [first, second].map((id) => ({ ...row, id })) };
  await failAtEveryCall(async (root, failAt) => {
    mkdirSync(join(root, "chats"));
    writeFileSync(join(root, "chats.json"), JSON.stringify(index));
    const calls = await onFailingDisk("killed", failAt, () => {
      try {
        openProgram(root);
      } catch {
        // This is where it was killed.
      }
    });
    expect((await contentOf(openProgram(root))).chats).toHaveLength(2);
    return calls;
  });
});
