import { startShell } from "../shell/start-shell.ts";
import { html, openBareWindow } from "./bare-window.ts";
import { type Benchmark, inTurns, middle, timeOpening } from "./benchmark.ts";

async function openOurWindow() {
  const running = await startShell({ "page.html": html });
  // Beside a bare window: one that lies behind another is slowed down.
  const { contents } = await running.open("page.html", {
    bounds: { x: 1080, y: 0, width: 500, height: 500 },
  });
  return { running, contents, close: () => running.stop() };
}

/** Milliseconds for one call, as the page sees it. */
const timeCalls = (count: number, call: string) => `(async (i) => {
  const start = performance.now();
  for (; i < ${count}; i += 1) await ${call};
  return (performance.now() - start) / ${count};
})(0)`;

const benchmarks: Benchmark[] = [
  {
    what: "From the start to a loaded page in its window",
    against: "chromium --app",
    aim: 2,
    measure: () =>
      inTurns(
        7,
        () => timeOpening(openOurWindow),
        () => timeOpening(openBareWindow),
      ),
  },
  {
    what: "A small call of a page to the main process",
    against: "a bare protocol call",
    aim: 1.5,
    async measure() {
      const ours = await openOurWindow();
      const theirs = await openBareWindow();
      ours.running.shell.calls.handle("small", (_, [value]) => value);
      await theirs.page.send("Runtime.enable");
      await theirs.page.send("Runtime.addBinding", { name: "ask" });
      const bareCall =
        "new Promise((resolve) => { globalThis.answer = resolve; ask(JSON.stringify(i)); })";
      const evaluate = async (expression: string) => {
        const { result } = await theirs.page.send<{ result: { value: number } }>(
          "Runtime.evaluate",
          { expression, awaitPromise: true },
        );
        return result.value;
      };
      const times = await inTurns(
        15,
        async () =>
          Number(await ours.contents.evaluate(timeCalls(200, "bridge.call('small', [i])"))),
        () => evaluate(timeCalls(200, bareCall)),
      );
      await Promise.all([ours.close(), theirs.close()]);
      return times;
    },
  },
  {
    what: "An answer of 1 MB",
    against: "50 milliseconds",
    aim: 1,
    async measure() {
      const { running, contents, close } = await openOurWindow();
      const rows = Array.from({ length: 10_000 }, (_, id) => ({ id, text: "“word” ".repeat(7) }));
      running.shell.calls.handle("large", () => rows);
      const times: number[] = [];
      for (let round = 0; round < 15; round += 1) {
        times.push(Number(await contents.evaluate(timeCalls(1, "bridge.call('large', [])"))));
      }
      await close();
      return { ours: middle(times), theirs: 50 };
    },
  },
];

export default benchmarks;
