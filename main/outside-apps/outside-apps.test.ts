import { expect, test, vi } from "vitest";
import { fakeShell } from "../../tests/doubles/desktop-shell.ts";
import { OpenWindows } from "../open-windows.ts";
import { ProgramLife } from "../program-life.ts";
import { backgroundRestoration } from "./background-restoration.ts";
import { OutsideApps } from "./outside-apps.ts";

const verified = { installed: true, version: "1", compatibility: { allowed: true, detail: "" } };

/** Two apps whose steps are noted; those in `refusing` fail once. */
function openApps() {
  const steps: string[] = [];
  const refusing = new Set<string>();
  const step = async (name: string) => {
    if (refusing.delete(name)) throw new Error(`no ${name}`);
    steps.push(name);
  };
  const adapter = (id: string) => ({
    displayName: id,
    status: async () =>
      ({ state: refusing.delete(`free ${id}`) ? "external" : "inactive" }) as const,
    async apply() {
      await step(`apply ${id}`);
      return { ok: true as const, changedFiles: [id] };
    },
    restore: () => step(`restore ${id}`),
  });
  const apps = new OutsideApps({
    adapters: new Map(["claude", "codex", "codex-app"].map((id) => [id, adapter(id)])),
    lease: { restore: () => step("lease") },
    gateways: {
      ports: { claude: 1, codex: 2 },
      async start() {
        await step("gateways");
        return "token";
      },
      stop: () => step("close"),
    },
    codexDaemon: { enable: () => step("serve"), disable: () => step("unserve") },
    guardian: { start: () => step("guard"), disarm: () => void steps.push("disarm") },
    inspect: async (id) => ({
      ...verified,
      compatibility: { allowed: !refusing.delete(`known ${id}`), detail: "" },
    }),
    isBeingUpdated: (id) => refusing.delete(`old ${id}`),
  });
  return { apps, refusing, taken: () => steps.splice(0).join(", ") };
}

test("an app is connected once, and everything ends with the last one", async () => {
  const { apps, taken } = openApps();
  expect(await apps.apply("claude")).toEqual({ ok: true, changedFiles: ["claude"] });
  expect(taken()).toBe("gateways, guard, apply claude");
  expect(await apps.apply("claude")).toEqual({ ok: true, changedFiles: [] });
  expect(taken()).toBe("");
  await apps.apply("codex");
  await apps.restoreSurface("claude");
  taken();
  expect((await apps.statuses()).map(({ state }) => state)).toEqual([
    "inactive",
    "active",
    "inactive",
  ]);
  await apps.restoreSurface("codex");
  expect(taken()).toBe("restore codex, lease, disarm, close");
});

test.each([
  ["old claude", "is being updated", ""],
  ["known claude", "hasn't been verified", ""],
  ["free claude", "set up outside this session", ""],
  ["gateways", "no gateways", "disarm, close"],
  ["guard", "no guard", "gateways, disarm, close"],
  ["apply claude", "no apply", "gateways, guard, restore claude, lease, disarm, close"],
])("a connection that fails at %j leaves nothing behind", async (point, reason, steps) => {
  const { apps, refusing, taken } = openApps();
  refusing.add(point);
  await expect(apps.apply("claude")).rejects.toThrow(reason);
  expect([taken(), apps.active.size]).toEqual([steps, 0]);
  await expect(apps.apply("another")).rejects.toThrow("Unknown integration.");
});

test("the Codex app is served before it counts as connected, and no more before its settings change", async () => {
  const { apps, refusing, taken } = openApps();
  await apps.apply("claude");
  refusing.add("serve");
  taken();
  await expect(apps.apply("codex-app")).rejects.toThrow("no serve");
  expect(taken()).toBe("gateways, guard, apply codex-app, unserve, restore codex-app");
  await apps.apply("codex-app");
  await apps.restoreSurface("codex-app");
  expect(taken()).toBe("gateways, guard, apply codex-app, serve, unserve, restore codex-app");
});

test("a restoration that fails goes on where it ended, and gateways stay until all is done", async () => {
  const { apps, refusing, taken } = openApps();
  await apps.apply("claude");
  await apps.apply("codex");
  taken();
  refusing.add("restore codex").add("lease");
  await expect(apps.restoreAll()).rejects.toThrow("no restore codex");
  expect([taken(), [...apps.active]]).toEqual(["restore claude", ["codex"]]);
  await expect(apps.restoreAll()).rejects.toThrow("no lease");
  expect(taken()).toBe("restore codex");
  await apps.restoreAll();
  expect(taken()).toMatch(/^lease, disarm, close/);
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
