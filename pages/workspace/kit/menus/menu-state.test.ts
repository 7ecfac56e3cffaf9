import { expect, test } from "vitest";
import { createMenuState } from "./menu-state.ts";

test("the second wish for the same anchor closes its menu, another point moves it", () => {
  const state = createMenuState();
  const anchor = { isConnected: true } as HTMLElement;
  state.openMenu(anchor, []);
  expect(state.get().menu?.anchor).toBe(anchor);
  state.openMenu(anchor, [], false, false, { x: 1, y: 2 });
  expect(state.get().menu?.point).toEqual({ x: 1, y: 2 });
  state.openMenu(anchor, []);
  expect(state.get().menu).toBeUndefined();
  state.openMenu({ isConnected: false } as HTMLElement, []);
  expect(state.get().menu).toBeUndefined();
});
