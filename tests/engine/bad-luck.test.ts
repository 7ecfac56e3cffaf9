import { assert, expect, test, vi } from "vitest";
import { ZundraAcpConnection } from "../../main/workbench/engine/acp/acp-connection.ts";
import { EngineRuntime } from "../../main/workbench/engine/engine-runtime.ts";
import { privateMark } from "../doubles/engine/program/record.ts";
import { engineWorkbench } from "../engine-workbench.ts";

const lost = "The Zundra agent connection ended before the turn completed.";

/** What goes wrong, where, and how the turn ends then. */
const cases: [name: string, at: string | undefined, end: string][] = [
  ["noise", undefined, "completed"],
  ["wrongTypes", undefined, "completed"],
  ["foreignUpdates", undefined, "completed"],
  ["lateUpdates", "answered", "completed"],
  ["unknownAnswer", undefined, "completed"],
  ["sameIdTwice", undefined, lost],
  ["badUtf8", undefined, lost],
  ["dies", undefined, lost],
  ["hookKilled", "PreInvocation", "Zundra ended before this request could complete."],
  ["strangeReason", undefined, "Zundra did not return a recognized turn result."],
  ["signedOut", undefined, "Authentication required (-32000, session/new)."],
];

test("whatever goes wrong, the turn ends once, the next one works, and nobody reads the engine's private words", async () => {
  const bench = await engineWorkbench();
  const { engine, workbench } = bench;
  for (const [name, at, end] of cases) {
    const chat = bench.chat({ permission: "full" });
    engine.strike({ name, ...(at && { at }) });
    const turn = await bench.take(chat.id, "Hello").catch((error: Error) => ({
      status: "refused",
      error: error.message,
    }));
    expect([name, turn.error ?? turn.status]).toEqual([name, end]);
    expect(workbench.turns.isBusy(chat.id)).toBe(false);
  }
  const chat = bench.chat();
  expect(await bench.take(chat.id, "Hello")).toMatchObject({ status: "completed" });
  await workbench.store.flush();
  expect(JSON.stringify([bench.events, bench.problems])).not.toContain(privateMark);
  const processes = engine.record("start").map(({ pid }) => pid);
  const running = processes.filter((pid) => {
    try {
      return process.kill(pid, 0);
    } catch {
      return false;
    }
  });
  expect(running).toEqual([]);
  expect(engine.faults()).toEqual([]);
});

test("who ends the engine hears when something of it is left", async () => {
  const bench = await engineWorkbench();
  const { id } = bench.chat({ permission: "full" });
  bench.gemini.script("Think", [{ text: "Well", ending: "hangs" }]);
  const turn = bench.take(id, "Think");
  await vi.waitUntil(() => bench.gemini.requests.length > 0, 20_000);
  const stop = vi.spyOn(ZundraAcpConnection.prototype, "stop");
  stop.mockImplementation(async function (this: ZundraAcpConnection) {
    stop.mockRestore();
    await this.stop();
    throw new Error("It can't be killed.");
  });
  const runtime = bench.workbench.agents.runtimeFor({ agent: "zundra" });
  assert(runtime instanceof EngineRuntime);
  await expect(runtime.stop()).rejects.toThrow("could not stop");
  expect(await turn).toMatchObject({ status: "failed" });
});
