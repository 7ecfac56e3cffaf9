import { existsSync, mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import { CancelledError } from "./limits.ts";
import { run } from "./run.ts";

const options = { env: { PATH: process.env.PATH }, timeoutMs: 10_000, maximumBytes: 1000 };

test("a program reads its input and gives its output whatever its exit code", async () => {
  const result = await run("sh", ["-c", "cat; echo problem >&2; exit 3"], {
    ...options,
    input: "grüße",
  });
  expect({ ...result, stdout: String(result.stdout), stderr: String(result.stderr) }).toEqual({
    code: 3,
    signal: null,
    stdout: "grüße",
    stderr: "problem\n",
  });
});

test.each([
  ["runs too long", "TimeoutError", { timeoutMs: 200 }],
  ["prints too much", "OutputTooLongError", { maximumBytes: 2 }],
  ["is cancelled", "AbortError", {}],
])("a program that %s has ended when the %s arrives", async (_name, failure, limits) => {
  const folder = mkdtempSync(join(tmpdir(), "zundra-test-"));
  const exists = (name: string) => existsSync(join(folder, name));
  const caller = new AbortController();
  try {
    const script =
      "trap 'touch ended; exit' TERM; touch ready; echo ready; while :; do sleep 0.01; done";
    const { signal } = caller;
    const running = run("sh", ["-c", script], { ...options, cwd: folder, signal, ...limits });
    const outcome = running.catch((error: unknown) => error);
    await vi.waitFor(() => expect(exists("ready")).toBe(true));
    if (failure === "AbortError") caller.abort(new CancelledError());
    expect(await outcome).toMatchObject({ name: failure });
    expect(exists("ended")).toBe(true);
  } finally {
    rmSync(folder, { recursive: true, force: true });
  }
});

test("a program that can't be started fails with the system's reason", async () => {
  await expect(run("no-such-program", [], options)).rejects.toMatchObject({ code: "ENOENT" });
});
