import { mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { delimiter, dirname, join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { runningProcesses } from "@zundra/system/running-processes";
import { startGeminiDouble } from "../doubles/gemini-api.ts";
import type { Inside } from "../program/program-under-test.ts";
import { RunningProgram } from "../program/running-program.ts";
import { realAgent } from "../real-agents.ts";
import { openBareWindow } from "./bare-window.ts";
import { type Benchmark, inTurns, middleOf, timeOpening } from "./benchmark.ts";

const folder = mkdtempSync(join(tmpdir(), "whole-program-bench-"));
process.once("exit", () => rmSync(folder, { recursive: true, force: true, maxRetries: 5 }));

const start = (environment = {}) => RunningProgram.start(join(folder, "home"), [], environment);

async function until(isSo: () => Promise<unknown>): Promise<void> {
  while (!(await isSo().catch(() => false))) await sleep(20);
}

/** Runs in the program: presses a key until the composer has taken it. */
async function pressKey({ shell, pageOf }: Inside): Promise<true> {
  for (;;) {
    const [window] = shell.windows.all();
    const look = "document.activeElement?.id === 'prompt' && document.activeElement.value.length";
    const before = await window?.contents.evaluate(look).catch(() => false);
    if (window && typeof before === "number") {
      await pageOf(window)?.session.send("Input.dispatchKeyEvent", { type: "char", text: "x" });
      if (Number(await window.contents.evaluate(look)) > before) return true;
    }
    await new Promise((resolve) => setTimeout(resolve, 2));
  }
}

/** The home stays that of somebody who has signed in. */
const signedIn = (async () => {
  const program = await start();
  await until(() =>
    program.do(({ shell }) => {
      const contents = shell.windows.all()[0]?.contents;
      return contents?.currentFile() !== undefined && !contents.isLoading();
    }),
  );
  await program.signIn("Ada");
  await program.do(pressKey);
  await program.quit();
})();

async function openComposer() {
  const program = await start();
  await program.do(pressKey);
  return {
    async close() {
      await program.quit();
    },
  };
}

/** The smallest film that a browser makes, filled up with bytes that say nothing. */
const recordFilm = `(async () => {
  const canvas = document.createElement("canvas");
  const context = canvas.getContext("2d");
  const recorder = new MediaRecorder(canvas.captureStream(30), { mimeType: "video/webm" });
  const recorded = new Promise((resolve) => (recorder.ondataavailable = resolve));
  recorder.start();
  for (let frame = 0; frame < 20; frame += 1) {
    context.fillStyle = "rgb(" + frame * 10 + ", 0, 0)";
    context.fillRect(0, 0, 300, 150);
    await new Promise(requestAnimationFrame);
  }
  recorder.stop();
  return [...new Uint8Array(await (await recorded).data.arrayBuffer())];
})()`;

function fill(film: readonly number[], size: number): Buffer {
  const filling = Buffer.alloc(size - film.length);
  filling.writeUInt8(0xec);
  filling.writeUInt32BE(0x01_00_00_00, 1);
  filling.writeUInt32BE(filling.length - 9, 5);
  return Buffer.concat([Buffer.from(film), filling]);
}

async function timeToPlay(): Promise<number> {
  const program = await start();
  await program.do(pressKey);
  const path = join(folder, "film.webm");
  writeFileSync(path, fill((await program.inPage(recordFilm)) as number[], 40 * 1024 * 1024));
  const time = await program.inPage(`(async () => {
    const { id } = await zundra.chats.create({ scope: "computer" });
    const start = performance.now();
    const film = document.createElement("video");
    film.muted = true;
    film.src = await zundra.chats.media(id, ${JSON.stringify(path)});
    await film.play();
    return performance.now() - start;
  })()`);
  await program.quit();
  return Number(time);
}

/** Runs in the program: what its main process and its page hold for good, in bytes. */
async function memory({ shell, pageOf }: Inside): Promise<number> {
  process.getBuiltinModule("node:v8").setFlagsFromString("--expose_gc");
  (process.getBuiltinModule("node:vm").runInNewContext("gc") as () => void)();
  const [window] = shell.windows.all();
  const session = window && pageOf(window)?.session;
  await session?.send("HeapProfiler.collectGarbage");
  const page = await session?.send<{ usedSize: number }>("Runtime.getHeapUsage");
  return process.memoryUsage().heapUsed + (page?.usedSize ?? Infinity);
}

/** Runs in the page: the id of the chat that it shows. */
const shownChat = `document.querySelector("[aria-current=page]")?.closest("[data-row]")
  .dataset.row.slice("chat:".length)`;

/** Asks five questions in each new chat. While one answers, the next one is asked. */
async function takeTurns(program: RunningProgram, count: number): Promise<void> {
  const press = (text: string) =>
    program.do(async ({ shell, pageOf }, text) => {
      const [window] = shell.windows.all();
      const session = window && pageOf(window)?.session;
      await session?.send("Input.insertText", { text });
      const enter = { key: "Enter", code: "Enter", windowsVirtualKeyCode: 13, text: "\r" };
      await session?.send("Input.dispatchKeyEvent", { type: "keyDown", ...enter });
      await session?.send("Input.dispatchKeyEvent", { type: "keyUp", ...enter });
    }, text);
  const click = (selector: string) =>
    program.inPage(`void document.querySelector(${JSON.stringify(selector)}).click()`);
  const chats: string[] = [];
  for (let turn = 1; turn <= 5; turn += 1) {
    for (let index = 0; index < count; index += 1) {
      const chat = chats[index];
      await click(chat ? `[data-row="chat:${chat}"] button` : '[aria-label="New chat"]');
      await until(async () => (await program.inPage(shownChat)) === chat);
      await program.inPage("void document.querySelector('#prompt').focus()");
      await press(`Question ${turn}`);
      if (chat) continue;
      await until(() => program.inPage(shownChat));
      chats.push(String(await program.inPage(shownChat)));
    }
    await until(() =>
      program.inPage(`zundra.chats.list().then((rows) => rows
        .filter(({ id }) => ${JSON.stringify(chats)}.includes(id))
        .every((row) => row.turnCount === ${turn} && row.status === "idle"))`),
    );
  }
}

/** The program talks with the real agent, and that with a double of its model. */
async function withAgent<Result>(work: (program: RunningProgram) => Promise<Result>) {
  const { executable } = await realAgent("codex");
  const gemini = await startGeminiDouble();
  process.env.ZUNDRA_TEST_GEMINI_URL = gemini.url;
  const program = await start({ PATH: [dirname(executable), process.env.PATH].join(delimiter) });
  await program.do(pressKey);
  await program.inPage(`zundra.key.set(${JSON.stringify(gemini.key)})`);
  const result = await work(program);
  await program.quit();
  await gemini.close();
  return result;
}

const compareMemory = () =>
  withAgent(async (program) => {
    await program.inPage("zundra.agents.prepare('zundra')");
    await takeTurns(program, 2);
    const theirs = await program.do(memory);
    for (let more = 0; more < 3; more += 1) await takeTurns(program, 6);
    return { ours: await program.do(memory), theirs };
  });

/** Runs in the program: has what waits for ten minutes wait for a second. */
function hurry(): void {
  const { setTimeout } = globalThis;
  const quick = (callback: () => void, delay?: number, ...args: []) =>
    setTimeout(callback, delay === 600_000 ? 1000 : delay, ...args);
  globalThis.setTimeout = Object.assign(quick, setTimeout);
}

/** Those of a process and all that it has started, in megabytes. What several share is counted once. */
async function memoryOfTree(root: number): Promise<number> {
  const all = await runningProcesses();
  const sizeOf = (pid: number): number => {
    const [, size] = /^Pss: +(\d+)/m.exec(readFileSync(`/proc/${pid}/smaps_rollup`, "utf8")) ?? [];
    const children = all.filter(({ parent }) => parent === pid);
    return children.reduce((sum, child) => sum + sizeOf(child.pid), Number(size) / 1024);
  };
  return sizeOf(root);
}

const idleMemory = () =>
  withAgent(async (program) => {
    await program.do(hurry);
    await program.inPage("zundra.agents.prepare('zundra')");
    await takeTurns(program, 1);
    await sleep(20_000);
    return memoryOfTree(await program.do(() => process.pid));
  });

export default [
  {
    what: "From the program's start to a composer that takes keys",
    against: "chromium --app",
    aim: 2.5,
    async measure() {
      await signedIn;
      return inTurns(
        7,
        () => timeOpening(openComposer),
        () => timeOpening(openBareWindow),
      );
    },
  },
  {
    what: "play a film of 40 MB",
    against: "3 s",
    aim: 1,
    async measure() {
      await signedIn;
      return { ours: await middleOf(timeToPlay), theirs: 3000 };
    },
  },
  {
    what: "memory after 100 turns in 20 chats",
    against: "after 10 turns in 2",
    aim: 1.3,
    async measure() {
      await signedIn;
      return compareMemory();
    },
  },
  {
    what: "memory of all processes, ten minutes after the last turn",
    against: "400 MB",
    aim: 1,
    async measure() {
      await signedIn;
      return { ours: await idleMemory(), theirs: 400 };
    },
  },
] satisfies Benchmark[];
