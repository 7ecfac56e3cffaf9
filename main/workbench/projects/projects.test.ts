import { mkdtempSync, realpathSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { ScriptedRuntime } from "../../../tests/doubles/scripted-runtime.ts";
import { type TestWorkbench, testWorkbench } from "../../../tests/doubles/test-workbench.ts";

let bench: TestWorkbench;
let folder: string;
beforeEach(() => {
  bench = testWorkbench(new ScriptedRuntime(() => new Promise(() => undefined)));
  folder = realpathSync(mkdtempSync(join(tmpdir(), "zundra-project-")));
});
afterEach(async () => {
  await bench.close();
  rmSync(folder, { recursive: true });
});

const folderChat = (more = {}) =>
  bench.workbench.chats.create({ scope: "folder", cwd: folder, ...more });

test("a folder of chats is hidden and comes back, whether it was a project or not", () => {
  const { projects } = bench.workbench;
  const implicit = `folder:${folder}`;
  expect([projects.remove(implicit), projects.archive(implicit, true)]).toEqual([false, false]);
  folderChat();
  expect(projects.archive(implicit, false)).toBe(false);
  expect(projects.archive(implicit, true)).toBe(true);
  expect(projects.archive(implicit, true)).toBe(false);
  expect(projects.archive(implicit, false)).toBe(true);
  expect(projects.remove(implicit)).toBe(true);
  expect(() => projects.deleteInfo(implicit)).toThrow("[zundra:project-delete-changed]");
  expect(projects.add(folder)).toMatchObject({ cwd: folder });
  expect(bench.events.filter(({ type }) => type === "projects-updated")).toHaveLength(4);
});

test("a project goes with exactly the chats that the user agreed to", async () => {
  const { projects, chats, turns, steering } = bench.workbench;
  const { id } = projects.add(folder);
  const one = folderChat();
  const other = folderChat({ module: "work" });
  expect(await projects.addChat(other.id, id)).toBe(true);
  expect(await projects.addChat(other.id, id)).toBe(false);
  await expect(projects.addChat(chats.create().id, id)).rejects.toThrow("Choose an active project");

  const { chatIds } = projects.deleteInfo(id);
  expect(new Set(chatIds)).toEqual(new Set([one.id, other.id]));
  const refusals = [
    [{ chatIds: chatIds.toReversed() }, "changed"],
    [{ chatIds, archived: true }, "changed"],
    [
      {
        chatIds,
        check: () => {
          throw new Error("A draft.");
        },
      },
      "A draft.",
    ],
  ] as const;
  for (const [reviewed, refusal] of refusals) {
    await expect(projects.delete(id, reviewed)).rejects.toThrow(refusal);
  }
  await turns.send(one.id, { text: "Hi" });
  await expect(projects.delete(id, { chatIds })).rejects.toThrow("busy");
  await steering.interrupt(one.id);
  await projects.delete(id, { chatIds });
  expect([projects.list(), chats.list(true).length]).toEqual([[], 1]);
});
