import { setImmediate as nextTurn } from "node:timers/promises";
import { expect, it } from "vitest";
import { RuntimePreparationRequests } from "./preparation-requests.ts";

/** A preparation whose end the test decides, and which takes a moment to clean up. */
function preparation() {
  const runs: { signal: AbortSignal; finish: (result: string) => void; settle: () => void }[] = [];
  const run = (signal: AbortSignal) =>
    new Promise<string>((finish, fail) => {
      runs.push({ signal, finish, settle: () => fail(signal.reason as Error) });
    });
  return { runs, run };
}

const cancelled = { name: "AbortError", message: "Agent preparation was cancelled." };

it("windows share one run, and one of them can withdraw alone", async () => {
  const requests = new RuntimePreparationRequests<string>();
  const { runs, run } = preparation();
  const first = requests.prepare("claude", 1, run);
  const second = requests.prepare("claude", 2, run);
  const again = requests.prepare("claude", 2, run);
  await nextTurn();
  await Promise.all([requests.cancel("claude", 1), expect(first).rejects.toMatchObject(cancelled)]);
  expect(runs).toHaveLength(1);
  expect(runs[0]?.signal.aborted).toBe(false);
  runs[0]?.finish("ready");
  expect(await Promise.all([second, again])).toEqual(["ready", "ready"]);
});

it("a new request waits until a cancelled run has cleaned up", async () => {
  const requests = new RuntimePreparationRequests<string>();
  const { runs, run } = preparation();
  const first = requests.prepare("claude", 1, run);
  await nextTurn();
  const closed = requests.close(1);
  await expect(first).rejects.toMatchObject(cancelled);
  const second = requests.prepare("claude", 1, run);
  await nextTurn();
  expect(runs).toHaveLength(1);
  runs[0]?.settle();
  await closed;
  await nextTurn();
  runs[1]?.finish("ready");
  expect(await second).toBe("ready");
});

it("a failure reaches all windows, and the next request starts afresh", async () => {
  const requests = new RuntimePreparationRequests<string>();
  const both = [1, 2].map((window) =>
    requests.prepare("codex", window, () => Promise.reject(new Error("No network."))),
  );
  for (const one of both) await expect(one).rejects.toThrow("No network.");
  expect(await requests.prepare("codex", 1, async () => "ready")).toBe("ready");
});
