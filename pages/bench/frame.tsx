import { flushSync } from "react-dom";
import { createRoot } from "react-dom/client";
import { DesktopWorkspaceShell } from "../workspace/frame/desktop-workspace-shell.tsx";
import { WorkspaceApp } from "../workspace/frame/start/workspace-app.tsx";
import type { ChatRow } from "../workspace/store/snapshot.ts";
import { createWorkspaceController } from "../workspace/store/workspace-controller.ts";
import { WorkspaceRoot } from "../workspace/store/workspace-root.tsx";

const minutesAgo = (minutes: number) => new Date(Date.now() - minutes * 60_000).toISOString();

const projects = Array.from({ length: 60 }, (_none, index) => {
  const name = `Project ${index}`;
  return { id: `project-${index}`, name, cwd: `/home/ada/${name}`, createdAt: minutesAgo(1e6) };
});

/** Every second one is in a project, every tenth archived. */
const chats = Array.from({ length: 5000 }, (_none, index): ChatRow => {
  const project = index % 2 ? projects[index % 60] : undefined;
  return {
    id: `chat-${index}`,
    threadId: null,
    title: `Chat ${index}`,
    createdAt: minutesAgo(index * 30 + 20),
    updatedAt: minutesAgo(index * 30),
    archived: index % 10 === 9,
    pinned: index % 500 === 0,
    status: "idle",
    turnCount: 4,
    scheduledTaskCount: 0,
    hasSavedDraft: false,
    ...(project
      ? { projectId: project.id, cwd: project.cwd, scope: "folder", module: "code" }
      : { scope: "scratch", module: "work" }),
  };
});

const store = createWorkspaceController(undefined, { initial: { chats, projects } });
const loadShell = async () => DesktopWorkspaceShell;
const root = document.getElementById("root");
if (root) {
  createRoot(root).render(
    <WorkspaceRoot store={store}>
      <WorkspaceApp loadShell={loadShell} />
    </WorkspaceRoot>,
  );
}

/** Milliseconds until a change is laid out, `times` times over. */
function timeOf(times: number, change: (turn: number) => void): number {
  const start = performance.now();
  for (let turn = 1; turn <= times; turn += 1) {
    flushSync(() => change(turn));
    document.body.getBoundingClientRect();
  }
  return (performance.now() - start) / times;
}

const shows = (text: string) => document.getElementById("chatList")?.textContent?.includes(text);

/** One chat gets another title, and stays where it is. */
function renameTime(): number {
  const time = timeOf(50, (turn) => {
    const rows = store.getSnapshot().chats;
    const row = { ...rows[1], title: `Renamed ${turn}` } as ChatRow;
    store.ui.setUi({ chats: rows.with(1, row) });
  });
  if (!shows("Renamed 50")) throw new Error("The page doesn't show the new title.");
  return time;
}

/** One chat after the other comes to the top. */
function moveTime(): number {
  return timeOf(50, (turn) => {
    const rows = store.getSnapshot().chats;
    const row = { ...rows[4000], updatedAt: minutesAgo(-turn) } as ChatRow;
    store.ui.setUi({ chats: [row, ...rows.toSpliced(4000, 1)] });
  });
}

function paletteTime(): number {
  const time = timeOf(20, (turn) => store.ui.setUi({ searchShown: turn % 2 === 1 }));
  flushSync(() => store.ui.setUi({ searchShown: true }));
  if (!document.querySelector("[role=option]")) throw new Error("The search shows no action.");
  store.ui.setUi({ searchShown: false });
  return time * 2;
}

const tasks = Array.from({ length: 100 }, (_none, index) => ({
  id: `task-${index}`,
  chatId: "chat-1",
  title: `Task ${index}`,
  prompt: `Read sensor ${index} and say what is new.`,
  cwd: "/home/ada",
  agent: "zundra" as const,
  model: "",
  effort: "medium" as const,
  permission: "ask" as const,
  kind: "cron" as const,
  scheduleText: "Daily",
  cronExpression: `${index % 60} 9 * * *`,
  enabled: index % 3 > 0,
  nextRunAt: index % 3 > 0 ? minutesAgo(-index) : null,
  runCount: 1,
  createdAt: minutesAgo(1e6),
}));

const shownTasks = () => document.querySelectorAll(".schedule-row").length;

/** The list of a chat with a hundred schedules opens. */
async function schedulesTime(): Promise<number> {
  store.ui.setUi({ selected: "chat-1", schedules: tasks });
  store.schedules.openScheduleSidebar();
  while (shownTasks() < tasks.length) await new Promise(requestAnimationFrame);
  const time = timeOf(20, (turn) => store.ui.setUi({ canvasOpen: turn % 2 === 0 }));
  if (shownTasks() < tasks.length) throw new Error("The list doesn't show all tasks.");
  store.ui.setUi({ canvasOpen: false });
  return time * 2;
}

/** One of a hundred schedules has run. The rows of the others, which would read their titles, stay as they are. */
async function scheduleNewsTime(): Promise<number> {
  let drawnRows = 0;
  const others = tasks.slice(1).map((task) => ({
    ...task,
    get title() {
      drawnRows += 1;
      return task.title;
    },
  }));
  const change = (runCount: number) =>
    store.ui.setUi({ schedules: [{ ...tasks[0]!, runCount }, ...others] });
  store.ui.setUi({ selected: "chat-1" });
  change(0);
  store.schedules.openScheduleSidebar();
  while (shownTasks() < tasks.length) await new Promise(requestAnimationFrame);
  drawnRows = 0;
  const time = timeOf(20, change);
  if (drawnRows > 0) throw new Error(`${drawnRows} rows were drawn again without news.`);
  store.ui.setUi({ canvasOpen: false });
  return time;
}

Object.assign(globalThis, { renameTime, moveTime, paletteTime, schedulesTime, scheduleNewsTime });
