import { flushSync } from "react-dom";
import { createRoot } from "react-dom/client";
import type { CanvasItem } from "../workspace/facts/artifacts/canvas-item.ts";
import { DesktopWorkspaceShell } from "../workspace/frame/desktop-workspace-shell.tsx";
import { WorkspaceApp } from "../workspace/frame/start/workspace-app.tsx";
import { createWorkspaceController } from "../workspace/store/workspace-controller.ts";
import { WorkspaceRoot } from "../workspace/store/workspace-root.tsx";

const store = createWorkspaceController(undefined, { initial: {} });
const loadShell = async () => DesktopWorkspaceShell;
const root = document.getElementById("root");
if (root) {
  createRoot(root).render(
    <WorkspaceRoot store={store}>
      <WorkspaceApp loadShell={loadShell} />
    </WorkspaceRoot>,
  );
}

/** A megabyte of code. Each `turn` has another, so that nothing is known of it. */
const codeFile = (turn: number): CanvasItem => ({
  id: `code ${turn}`,
  kind: "code",
  title: "tides.ts",
  language: "ts",
  content: `export const tide = { height: ${turn}, name: "spring" };\n`.repeat(20_000),
});

const table: CanvasItem = {
  id: "table",
  kind: "csv",
  title: "tides.csv",
  content: "Day,Port,Height,Price,Wind,Moon\n" + "1,Harbour,4.25,12.5,north,full\n".repeat(20_000),
};

/** Milliseconds until the change is laid out. */
function timeOf(change: () => void): number {
  const start = performance.now();
  flushSync(change);
  document.body.getBoundingClientRect();
  return performance.now() - start;
}

const middle = (times: number[]) => times.toSorted((a, b) => a - b)[times.length >> 1] ?? 0;
const paint = () => new Promise(requestAnimationFrame);

async function shows(selector: string): Promise<HTMLElement> {
  for (;;) {
    const found = document.querySelector<HTMLElement>(selector);
    if (found) return found;
    await paint();
  }
}

/** A code file opens where a table was. */
async function codeTime(): Promise<number> {
  const times: number[] = [];
  for (let turn = 0; turn < 7; turn += 1) {
    store.canvas.openCanvas(table);
    await shows(".canvas-table-wrap td");
    const item = codeFile(turn);
    times.push(timeOf(() => store.canvas.openCanvas(item)));
    if (!document.querySelector(".code-line")) throw new Error("The page shows no line.");
  }
  return middle(times);
}

/** A screen further in the same file. */
async function scrollTime(): Promise<number> {
  store.canvas.openCanvas(codeFile(-1));
  const pane = await shows(".canvas-code-scroll");
  const times: number[] = [];
  for (let turn = 1; turn <= 40; turn += 1) {
    const move = () => {
      pane.scrollTop = turn * 800;
      pane.dispatchEvent(new Event("scroll"));
    };
    times.push(timeOf(move));
    await paint();
  }
  return middle(times);
}

/** From a table to a code file and back. */
async function tabTime(): Promise<number> {
  const code = codeFile(-2);
  const times: number[] = [];
  for (let turn = 0; turn < 20; turn += 1) {
    times.push(timeOf(() => store.canvas.openCanvas(turn % 2 ? table : code)));
    await paint();
  }
  return middle(times);
}

Object.assign(globalThis, { codeTime, scrollTime, tabTime });
