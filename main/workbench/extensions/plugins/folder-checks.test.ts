import { expect, test, vi } from "vitest";
import { FolderChecks } from "./folder-checks.ts";

test("a folder that doesn't answer is gone until it does, and is asked once", async () => {
  const waiting: (() => void)[] = [];
  let isAwake = false;
  const folders = new FolderChecks(async () => {
    if (!isAwake) await new Promise<void>((resolve) => waiting.push(resolve));
  }, 20);
  const answers = [await folders.isThere("/share"), await folders.isThere("/share")];
  expect([answers, waiting.length]).toEqual([[false, false], 1]);
  isAwake = true;
  waiting[0]?.();
  await vi.waitUntil(() => folders.isThere("/share"));
});
