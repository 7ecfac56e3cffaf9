import { expect, test, vi } from "vitest";
import { killWindowsProcessTree, signalOwnedGroup, type TaskKill } from "./process-tree.ts";

test.each([
  [0, true],
  [128, true],
  [1, false],
  [null, false],
])("a tree that taskkill leaves with status %s has ended: %s", async (status, hasEnded) => {
  const run = vi.fn<TaskKill>(async () => status);
  const failure = await killWindowsProcessTree(7, run).catch((error: Error) => error.message);
  expect(failure).toBe(
    hasEnded ? undefined : "The owned runtime process tree could not finish stopping.",
  );
  expect(run).toHaveBeenCalledWith(["/PID", "7", "/T", "/F"], 10_000);
});

test.each([0, -1, 1.5, Number.NaN])("%s is never signalled: it would reach others", async (pid) => {
  expect(() => signalOwnedGroup(pid, 0)).toThrow("Invalid owned process.");
  await expect(killWindowsProcessTree(pid)).rejects.toThrow("Invalid owned process.");
});
