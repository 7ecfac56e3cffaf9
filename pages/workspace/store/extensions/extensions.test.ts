import type { ExtensionsSnapshot } from "@zundra/protocol/records/extensions";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { settled } from "../../../../tests/doubles/manual-clock.ts";
import { openPageStore } from "../../../../tests/doubles/page-store.ts";

beforeEach(() => vi.stubGlobal("window", new EventTarget()));
afterEach(() => vi.unstubAllGlobals());

const listOf = (...errors: string[]) => ({ errors }) as unknown as ExtensionsSnapshot;

/** The page's store, and the answers that its lists wait for. */
async function open() {
  const { main, program, store } = await openPageStore();
  const waiting: { resolve: (list: ExtensionsSnapshot) => void; reject: (error: Error) => void }[] =
    [];
  main.answer({
    "extensions:list": () =>
      new Promise<ExtensionsSnapshot>((resolve, reject) => waiting.push({ resolve, reject })),
  });
  const answer = async (place: number, result: ExtensionsSnapshot | Error) => {
    if (result instanceof Error) waiting[place]?.reject(result);
    else waiting[place]?.resolve(result);
    await settled();
  };
  const shown = () => store.getSnapshot().extensions?.errors;
  return { program, store, answer, shown, waiting };
}

test("of two lists the newer counts, and a failure leaves the last one", async () => {
  const { store, answer, shown } = await open();
  void store.extensions.load();
  void store.extensions.load();
  await settled();
  await answer(1, listOf("second"));
  await answer(0, listOf("first"));
  expect(shown()).toEqual(["second"]);
  void store.extensions.load();
  await settled();
  await answer(2, new Error("The disk is full."));
  expect(shown()).toEqual(["second"]);
  expect(store.getSnapshot().extensionsError).not.toBe("");
});

test.each([true, false])(
  "a change shows at once, and stays as it turns out: %s",
  async (succeeds) => {
    const { store, answer, shown } = await open();
    void store.extensions.load();
    await settled();
    await answer(0, listOf("old"));
    void store.extensions.load();
    const work = new EventTarget();
    store.extensions.change(
      () => listOf("new"),
      async () => {
        await new Promise((resolve) => {
          work.addEventListener("end", resolve);
        });
        if (!succeeds) throw new Error("That didn’t work.");
      },
    );
    await settled();
    await answer(1, listOf("old"));
    expect(shown()).toEqual(["new"]);
    work.dispatchEvent(new Event("end"));
    await settled();
    expect(shown()).toEqual([succeeds ? "new" : "old"]);
    expect(store.getSnapshot().notice?.message).toBe(succeeds ? undefined : "That didn’t work.");
  },
);

test("news are read while somebody looks", async () => {
  const { program, store, waiting } = await open();
  const tell = async () => {
    program.tell({ type: "extensions-updated" });
    await settled();
  };
  await tell();
  expect(waiting).toHaveLength(0);
  const end = store.extensions.watch();
  await tell();
  expect(waiting).toHaveLength(2);
  end();
  await tell();
  expect(waiting).toHaveLength(2);
});
