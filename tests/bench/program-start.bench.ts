import { fork } from "node:child_process";
import { once } from "node:events";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { builtProgram } from "../program/built-program.ts";
import type { Inside } from "../program/program-under-test.ts";
import { openBareWindow } from "./bare-window.ts";
import { type Benchmark, inTurns, timeOpening } from "./benchmark.ts";

/** Runs in the program: resolves when its page is loaded in the first window. */
const firstPage = ({ shell }: Inside) =>
  new Promise<true>((resolve) => {
    const look = () => {
      const [window] = shell.windows.all();
      if (window?.contents.currentFile() && !window.contents.isLoading()) resolve(true);
      else setTimeout(look, 2);
    };
    look();
  });

async function openProgram(program: string) {
  const folder = mkdtempSync(join(tmpdir(), "zundra-start-"));
  const env = { ...process.env, ZUNDRA_HOME: join(folder, "home"), ZUNDRA_CERTIFICATION: "1" };
  const child = fork(program, { env, execArgv: [], silent: true });
  child.send({ id: 1, code: firstPage.toString(), args: [] });
  await once(child, "message");
  return {
    async close() {
      child.kill();
      await once(child, "exit");
      rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
    },
  };
}

const benchmarks: Benchmark[] = [
  {
    what: "From the program's start to its page in a window",
    against: "chromium --app",
    aim: 1.82,
    async measure() {
      const program = builtProgram;
      return inTurns(
        7,
        () => timeOpening(() => openProgram(program)),
        () => timeOpening(openBareWindow),
      );
    },
  },
];

export default benchmarks;
