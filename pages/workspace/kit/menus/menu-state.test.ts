import { expect, test, vi } from "vitest";
import { pagePrepared, registerMenuCloseGuard } from "./before-open.ts";
import { createMenuState } from "./menu-state.ts";

const anchorIn = (isConnected: boolean) => ({ isConnected }) as HTMLElement;

/** Opens a menu while the page still prepares itself, and does something until it is ready. */
async function openLate(anchor: HTMLElement, meanwhile: (state: State) => void = () => {}) {
  const ready = Promise.resolve();
  const state = createMenuState(() => ready);
  state.openMenu(anchor, []);
  meanwhile(state);
  await ready;
  return state.get();
}

type State = ReturnType<typeof createMenuState>;

test("the second wish for the same anchor closes its menu, another point moves it", () => {
  const state = createMenuState(() => undefined);
  const anchor = anchorIn(true);
  state.openMenu(anchor, []);
  expect(state.get().menu?.anchor).toBe(anchor);
  state.openMenu(anchor, [], false, false, { x: 1, y: 2 });
  expect(state.get().menu?.point).toEqual({ x: 1, y: 2 });
  state.openMenu(anchor, []);
  expect(state.get().menu).toBeUndefined();
});

test("a menu that is late opens only if it is still wanted", async () => {
  const anchor = anchorIn(true);
  expect((await openLate(anchor)).menu?.anchor).toBe(anchor);
  expect((await openLate(anchor, (state) => state.closeMenu())).menu).toBeUndefined();
  expect((await openLate(anchor, (state) => state.leave())).menu).toBeUndefined();
  expect(await openLate(anchorIn(false))).toEqual({ pending: undefined });
});

test("a page that never gets ready is covered after a quarter of a second", async () => {
  vi.useFakeTimers();
  const remove = registerMenuCloseGuard(() => new Promise(() => {}));
  const removeFailing = registerMenuCloseGuard(() => Promise.reject(new Error("gone")));
  const state = createMenuState();
  state.openMenu(anchorIn(true), []);
  await vi.advanceTimersByTimeAsync(249);
  expect(state.get().menu).toBeUndefined();
  await vi.advanceTimersByTimeAsync(1);
  expect(state.get().menu).toBeDefined();
  remove();
  removeFailing();
  expect(pagePrepared()).toBeUndefined();
  vi.useRealTimers();
});
