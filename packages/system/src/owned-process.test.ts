import { spawnSync, type ChildProcess } from "node:child_process";
import { once } from "node:events";
import { existsSync, mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { launch } from "./owned-process.ts";
import { startNodeProgram } from "./testing/node-program.ts";

const env = { PATH: process.env.PATH };

/** Starts a shell script that first prints the ids of its processes. */
async function launchScript(script: string, stopTimes = {}) {
  const program = launch("/bin/sh", ["-c", script], { env, stopTimes });
  program.stderr.resume();
  const [output] = (await once(program.stdout, "data")) as [Buffer];
  const [line = ""] = output.toString().split("\n");
  return { program, pids: line.split(" ") };
}

/** Those of `pids` that still run; dead ones that nobody has buried don't count. */
function runningAmong(pids: string[]): string[] {
  const { stdout } = spawnSync("ps", ["-o", "pid=,stat=", "-p", pids.join(",")]);
  const rows = stdout.toString().trim().split("\n").filter(Boolean);
  return rows.filter((row) => !/\sZ/.test(row));
}

/** Prints the id of a process in a group of its own that knows of no mark, as a sandbox does. */
const emptied =
  "perl -e '%ENV = (PATH => $ENV{PATH}); setpgrp; print qq($$\n); close STDOUT; exec qw(sleep 60)' & wait";

test.each([
  ["a program that ends when asked", "sleep 60 & echo $$ $!; wait", {}],
  ["one that pays no heed", "trap '' TERM; sleep 60 & echo $$ $!; wait; wait", { terminate: 50 }],
  ["what a program that has ended left behind", "sleep 60 > /dev/null & echo $!", {}],
  [
    "one with children in sessions of their own",
    "setsid sh -c 'echo $$; exec sleep 60' & wait",
    {},
  ],
  ["a child that has left the group with an empty environment", emptied, {}],
])("%s is stopped with all that it started", async (_name, script, stopTimes) => {
  const { program, pids } = await launchScript(script, stopTimes);
  await Promise.all([program.stop(), program.stop()]);
  expect(runningAmong(pids)).toEqual([]);
  await program.ended;
});

test("a program that ends takes its group with it, and leaves what began a session of its own", async () => {
  const script = "sleep 60 > /dev/null 2>&1 & a=$!; setsid sleep 60 > /dev/null 2>&1 & echo $a $!";
  const { program, pids } = await launchScript(`${script}; sleep 0.1`);
  await expect(program.ended).resolves.toEqual({ code: 0, signal: null });
  expect(runningAmong(pids.slice(0, 1))).toEqual([]);
  expect(runningAmong(pids)).toHaveLength(1);
  await program.stop();
  expect(runningAmong(pids)).toEqual([]);
});

test.each([
  ["holds the output open", "exec sleep 60"],
  ["goes on writing", "while echo more; do sleep 0.01; done"],
])("a process that left the group and %s is reported, not waited for", async (_name, script) => {
  const { program, pids } = await launchScript(`setsid sh -c 'echo $$; ${script}' & sleep 0.2`, {
    streams: 50,
  });
  program.stdout.resume();
  await expect(program.ended).rejects.toMatchObject({ problem: "streams held open" });
  process.kill(Number(pids[0]));
});

test("output that is read slowly arrives whole after the program has ended", async () => {
  const size = 300_000;
  const script = `process.stdout.write("x".repeat(${size}))`;
  const program = launch(process.execPath, ["-e", script], { env, stopTimes: { streams: 5 } });
  let length = 0;
  for await (const chunk of program.stdout) {
    length += (chunk as Buffer).length;
    await new Promise((resolve) => setTimeout(resolve, 10));
  }
  expect(length).toBe(size);
  await program.ended;
});

test("a program gets its environment from the caller alone, and a message channel when asked", async () => {
  vi.stubEnv("ZUNDRA_SECRET", "secret");
  const script = "process.on('message', () => process.send(Object.keys(process.env)))";
  const options = { env: { ...env, GIVEN: "1" }, messages: true };
  const program = launch(process.execPath, ["-e", script], options);
  program.child.send("?");
  const [names] = (await once(program.child, "message")) as [string[]];
  expect(names).toContain("GIVEN");
  expect(names).not.toContain("ZUNDRA_SECRET");
  await program.stop();
});

test("a program that can't be started says so and has nothing to stop", async () => {
  const program = launch("/nowhere/program", [], { env });
  await expect(program.started).rejects.toMatchObject({ code: "ENOENT" });
  await expect(program.ended).resolves.toMatchObject({ error: { code: "ENOENT" } });
  await program.stop();
});

/** The process that sees to the children of a killed program. */
function guardOf({ pid }: ChildProcess): string {
  const { stdout } = spawnSync("ps", ["-o", "pid=,args=", "--ppid", String(pid)]);
  return /(\d+) \/bin\/sh -c\s+groups=/.exec(stdout.toString())![1]!;
}

test("nothing outlives a program that is killed after its guard, whatever it pays heed to", async () => {
  const folder = mkdtempSync(join(tmpdir(), "zundra-test-"));
  try {
    const launcher = join(import.meta.dirname, "owned-process.ts");
    const parent = await startNodeProgram(
      folder,
      `import { launch } from ${JSON.stringify(launcher)};
       const scripts = [
         "sleep 60 & echo $$ $!; wait",
         "trap '' TERM; echo $$; while :; do sleep 1; done",
         "setsid sh -c 'echo $$; exec sleep 60'",
         ${JSON.stringify(emptied)},
       ];
       for (const script of scripts) {
         launch("/bin/sh", ["-c", script], { env: process.env }).stdout.pipe(process.stdout);
       }`,
    );
    let output = "";
    parent.stdout?.on("data", (chunk: Buffer) => (output += chunk.toString()));
    await vi.waitFor(() => expect(output.match(/\d+/g)).toHaveLength(5), 5000);
    const pids = output.match(/\d+/g) ?? [];
    expect(runningAmong(pids)).toHaveLength(5);
    const first = guardOf(parent);
    process.kill(Number(first), "SIGKILL");
    await vi.waitFor(() => expect(guardOf(parent)).not.toBe(first), 5000);
    parent.kill("SIGKILL");
    await vi.waitFor(() => expect(runningAmong(pids)).toEqual([]), 5000);
  } finally {
    rmSync(folder, { recursive: true, force: true });
  }
});

test("what may outlive the program comes to its own end when that is killed", async () => {
  const folder = mkdtempSync(join(tmpdir(), "zundra-outlives-"));
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }));
  const script = "echo begun > begun; sleep 2; echo ended > ended";
  const parent = await startNodeProgram(
    folder,
    `import { launch } from ${JSON.stringify(join(import.meta.dirname, "owned-process.ts"))};
     launch("/bin/sh", ["-c", ${JSON.stringify(script)}], { env: process.env, cwd: ${JSON.stringify(folder)}, outlives: true });
     setInterval(() => {}, 1000);`,
  );
  await vi.waitFor(() => expect(existsSync(join(folder, "begun"))).toBe(true), 10_000);
  parent.kill("SIGKILL");
  await vi.waitFor(() => expect(existsSync(join(folder, "ended"))).toBe(true), 10_000);
});
