import { execFileSync } from "node:child_process";
import { readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import type { BadLuck } from "../doubles/engine/engine-double.ts";
import { privateMark } from "../doubles/engine/program/record.ts";
import { engineWorkbench } from "../engine-workbench.ts";

/** What goes wrong, and how the turn ends. One that can't begin ends too, with an error for the sender. */
const table: [luck: BadLuck, status: string][] = [
  [{ name: "exits", at: "initialize" }, "refused"],
  [{ name: "signedOut" }, "refused"],
  [{ name: "dies", at: "PreInvocation" }, "failed"],
  [{ name: "halfLine" }, "failed"],
  [{ name: "badUtf8" }, "failed"],
  [{ name: "longLine" }, "failed"],
  [{ name: "sameIdTwice" }, "failed"],
  [{ name: "executorError" }, "failed"],
  [{ name: "wrongTypes" }, "completed"],
  [{ name: "lateUpdates" }, "completed"],
  [{ name: "noise" }, "completed"],
  [{ name: "leavesChild" }, "completed"],
];

/** Processes of a group that still run. Dead ones may wait long for whoever counts them. */
function membersOf(group: number): string[] {
  const all = execFileSync("ps", ["-A", "-o", "pgid=,stat=,args="], { encoding: "utf8" });
  return all.split("\n").filter((line) => new RegExp(`^\\s*${group}\\s+[^Z\\s]`).test(line));
}

test("whatever goes wrong, a turn ends once, and nothing of the engine stays or leaks", async () => {
  const { engine, workbench, problems, root, ...bench } = await engineWorkbench();
  const ended: string[] = [];
  workbench.turns.onEnded(({ chat }) => ended.push(chat.id));
  for (const [luck, expected] of table) {
    engine.strike(luck);
    const chat = bench.chat();
    const turn = await bench.take(chat.id, "Hello").catch(() => ({ status: "refused" }));
    expect([luck.name, turn.status]).toEqual([luck.name, expected]);
    expect(ended.splice(0)).toEqual([chat.id]);
    expect(membersOf(engine.record("start").at(-1)!.pid)).toEqual([]);
  }
  const files = readdirSync(root, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile() && !entry.parentPath.startsWith(join(root, "engine")))
    .map((entry) => join(entry.parentPath, entry.name));
  expect(files.filter((file) => readFileSync(file).includes(privateMark))).toEqual([]);
  expect([problems, engine.faults()]).toEqual([[], []]);
});
