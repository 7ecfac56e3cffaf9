import { fork } from "node:child_process";
import { once } from "node:events";
import { cpSync, existsSync, mkdtempSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { startReleaseHost } from "../doubles/release-host/release-host.ts";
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

const newFolder = () => mkdtempSync(join(tmpdir(), "zundra-start-"));

/** `folder` holds a home, or gets one, and goes with the program. */
async function openProgram(program: string, folder = newFolder(), more: NodeJS.ProcessEnv = {}) {
  const home = join(folder, "home");
  const env = { ...process.env, ...more, ZUNDRA_HOME: home, ZUNDRA_CERTIFICATION: "1" };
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

/** Starts in a home with newer pages, and in the same one without them. */
async function startsWithAndWithoutPages(folder: string) {
  const host = await startReleaseHost();
  const env = {
    ZUNDRA_TEST_RELEASES: JSON.stringify(host.releases),
    NODE_EXTRA_CA_CERTS: host.certificateFile,
  };
  await host.publish(join(import.meta.dirname, "../../dist/renderer-dist"), { version: "9.0.0" });
  const [withPages, without] = [join(folder, "with"), join(folder, "without")];
  const child = fork(builtProgram, {
    env: { ...process.env, ...env, ZUNDRA_HOME: withPages, ZUNDRA_CERTIFICATION: "1" },
    silent: true,
  });
  const state = join(withPages, "ui-bundles/current.json");
  while (!existsSync(state) || !readFileSync(state, "utf8").includes("prepared")) await sleep(100);
  child.kill();
  await once(child, "exit");
  await host.close();
  cpSync(withPages, without, { recursive: true });
  rmSync(join(without, "ui-bundles"), { recursive: true });
  /** From a copy: each run leaves its own traces. */
  const startIn = (home: string) => {
    const copy = newFolder();
    cpSync(home, join(copy, "home"), { recursive: true });
    return timeOpening(() => openProgram(builtProgram, copy, env));
  };
  return { withPages: () => startIn(withPages), without: () => startIn(without) };
}

const benchmarks: Benchmark[] = [
  {
    what: "The same with newer pages that were installed",
    against: "the program's own pages",
    aim: 1.1,
    async measure() {
      const folder = newFolder();
      const { withPages, without } = await startsWithAndWithoutPages(folder);
      const figures = await inTurns(7, withPages, without);
      rmSync(folder, { recursive: true, force: true });
      return figures;
    },
  },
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
