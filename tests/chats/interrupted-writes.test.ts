import { mkdirSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { ChatQueue } from "../../main/workbench/chats/chat-queue.ts";
import { ChatStore } from "../../main/workbench/chats/chat-store.ts";
import { DraftStore } from "../../main/workbench/chats/draft-store.ts";
import { ProjectStore } from "../../main/workbench/projects/project-store.ts";
import { type Fault, onFailingDisk } from "./failing-disk.ts";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

const [first, second] = [1, 2].map((number) => `00000000-0000-4000-8000-00000000000${number}`);

function openProgram(root: string) {
  const chats = new ChatStore(root, { onProblem: () => {} });
  const queue = new ChatQueue({
    root,
    isBusy: () => true,
    send: () => Promise.reject(new Error()),
  });
  return { root, chats, queue, projects: new ProjectStore(root), drafts: new DraftStore(root) };
}
type Program = ReturnType<typeof openProgram>;

/** Everything that a user would miss. */
function contentOf({ chats, queue, projects, drafts }: Program) {
  return {
    chats: chats.summaries(true).map(({ id, title }) => [title, chats.get(id).turns.length]),
    queue: queue.list().flatMap(({ items }) => items.map(({ text }) => text)),
    projects: projects.list(true).map(({ name }) => name),
    drafts: drafts.list("user").map(({ text }) => text),
  };
}

const config = { model: "", effort: "high", permission: "ask", scope: "scratch", cwd: null };
const draft = { module: "work", agent: "zundra", key: "work:new", config, attachments: [] };

const steps: ((program: Program) => void)[] = [
  ({ chats }) => chats.create({}, first),
  ({ chats }) => chats.create({}, second),
  ({ chats }) => {
    const chat = chats.get(first ?? "");
    chat.title = "Changed";
    chat.turns.push({ id: "one", status: "completed", startedAt: "", items: [] });
    chats.changed(chat, true);
  },
  ({ chats }) => chats.flush(),
  ({ queue }) => queue.enqueue({ chatId: "chat", text: "Queued" }),
  ({ projects, root }) => projects.add(join(root, "chats")),
  ({ drafts }) => {
    const snapshot = { currentKey: draft.key, entries: [{ ...draft, draft: "Draft" }] };
    drafts.save("user", drafts.claim("user", true), snapshot);
  },
  ({ chats }) => chats.delete(first ?? ""),
];

/** Does the steps until one fails, and tells how many it did and how often it wrote. */
function doSteps(program: Program, fault: Fault, failAt: number) {
  let done = 0;
  const calls = onFailingDisk(fault, failAt, () => {
    try {
      for (const step of steps) {
        step(program);
        done += 1;
      }
    } catch {
      // This is where the disk failed.
    }
  });
  return { done, calls };
}

function inFolder<Result>(work: (root: string) => Result): Result {
  const root = mkdtempSync(join(tmpdir(), "interrupted-"));
  try {
    return work(root);
  } finally {
    vi.clearAllTimers();
    rmSync(root, { recursive: true });
  }
}

/** Lets the first call fail, then the second, … `attempt` gives the number of calls that it made. */
function failAtEveryCall(attempt: (root: string, failAt: number) => number): void {
  let failAt = 0;
  while (inFolder((root) => attempt(root, failAt)) > failAt) failAt += 1;
}

test("killed at any write, sync or rename, the program finds the old state or the new one", () => {
  const states = inFolder((root) => {
    const program = openProgram(root);
    return [() => {}, ...steps].map((step) => {
      step(program);
      return contentOf(openProgram(root));
    });
  });
  failAtEveryCall((root, failAt) => {
    const { done, calls } = doSteps(openProgram(root), "killed", failAt);
    const reopened = openProgram(root);
    expect([states[done], states[done + 1]], `call ${failAt}`).toContainEqual(contentOf(reopened));
    reopened.chats.create({});
    return calls;
  });
});

test("a disk that is full for a moment costs nothing but the step that failed", () => {
  failAtEveryCall((root, failAt) => {
    const program = openProgram(root);
    const { calls } = doSteps(program, "disk full", failAt);
    program.chats.flush();
    expect(contentOf(openProgram(root)).chats, `call ${failAt}`).toEqual(contentOf(program).chats);
    const files = readdirSync(root, { recursive: true }) as string[];
    expect(files.filter((name) => name.endsWith(".tmp"))).toEqual([]);
    return calls;
  });
});

test("killed while it takes over the old form of the index, the program still finds every chat", () => {
  const row = { title: "Old", createdAt: "", updatedAt: "", archived: false, turns: [] };
  const index = { version: 1, chats: [first, second].map((id) => ({ ...row, id })) };
  failAtEveryCall((root, failAt) => {
    mkdirSync(join(root, "chats"));
    writeFileSync(join(root, "chats.json"), JSON.stringify(index));
    const calls = onFailingDisk("killed", failAt, () => {
      try {
        openProgram(root);
      } catch {
        // This is where it was killed.
      }
    });
    expect(contentOf(openProgram(root)).chats).toHaveLength(2);
    return calls;
  });
});
