import { expect, test, vi } from "vitest";
import { fakeShell } from "../../tests/doubles/desktop-shell.ts";
import { OpenWindows } from "../open-windows.ts";
import { ProgramLife } from "../program-life.ts";
import { backgroundRestoration } from "./background-restoration.ts";
import { OutsideApps } from "./outside-apps.ts";

test("a restoration that fails goes on where it ended, and ends once", async () => {
  const steps: string[] = [];
  const refusing = new Set(["b", "lease"]);
  const restorable = (name: string) => ({
    async restore() {
      if (refusing.delete(name)) throw new Error(`no ${name}`);
      steps.push(name);
    },
  });
  const adapters = new Map(["a", "b"].map((id) => [id, restorable(id)]));
  const apps = new OutsideApps(adapters, restorable("lease"));
  await apps.restoreAll();
  apps.active.add("a").add("b");
  await expect(apps.restoreAll()).rejects.toThrow("no b");
  expect([steps, [...apps.active]]).toEqual([["a"], ["b"]]);
  await expect(apps.restoreAll()).rejects.toThrow("no lease");
  await apps.restoreAll();
  await apps.restoreAll();
  expect(steps).toEqual(["a", "b", "lease"]);
});

test("outside apps get their settings back once no window is seen; a failure is shown", async () => {
  vi.spyOn(console, "error").mockReturnValue();
  const desktop = fakeShell();
  const windows = new OpenWindows();
  const window = desktop.openWindow();
  windows.add({ window });
  window.show();
  const restoreAll = vi.fn<() => Promise<void>>(() => Promise.reject(new Error("no")));
  const restoreFailed = vi.fn<() => Promise<void>>(async () => {});
  const restoreWhenBackgrounded = backgroundRestoration({
    windows,
    life: new ProgramLife(),
    restoreAll,
    restoreFailed,
  });
  restoreWhenBackgrounded();
  expect(restoreAll).not.toHaveBeenCalled();
  window.hide();
  restoreWhenBackgrounded();
  restoreWhenBackgrounded();
  await vi.waitFor(() => expect(restoreFailed).toHaveBeenCalledOnce());
  expect(restoreAll).toHaveBeenCalledOnce();
  vi.restoreAllMocks();
});
