import { mkdirSync, mkdtempSync, realpathSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { PreviewState } from "@zundra/protocol/records/previews";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { type PreviewLease, startPreviewWith } from "./leases.ts";
import { ProjectPreviews } from "./previews.ts";

const startReal = startPreviewWith({ framedBy: [] });
let scope: string;
let site: string;
let leases: PreviewLease[];
/** What each stop fails with. */
let problems: Error[];
let states: PreviewState[];
let previews: ProjectPreviews;

beforeEach(() => {
  scope = realpathSync(mkdtempSync(join(tmpdir(), "zundra-previews-")));
  site = join(scope, "site");
  mkdirSync(site);
  writeFileSync(join(site, "index.html"), '<script src="app.js"></script>');
  writeFileSync(join(site, "app.js"), "");
  leases = [];
  problems = [];
  states = [];
  previews = new ProjectPreviews({
    onChange: (state) => states.push(state),
    start(...given) {
      const lease = startReal(...given);
      const stop = async () => {
        const problem = problems.shift();
        if (problem) throw problem;
        await lease.stop();
      };
      leases.push({ ...lease, stop });
      return { ...lease, stop };
    },
  });
});
afterEach(async () => {
  problems = [];
  await previews.stopAll();
  rmSync(scope, { recursive: true, force: true });
});

const become = (status: PreviewState["status"]) =>
  vi.waitFor(() => expect(states.at(-1)).toMatchObject({ status }));

test("a project that is started twice has one server, which two windows share", async () => {
  const views = await Promise.all([
    previews.action(scope, site, "start"),
    previews.action(scope, site, "start"),
  ]);
  await become("running");
  expect(views.map(({ status }) => status)).toEqual(["starting", "starting"]);
  expect(await previews.action(scope, site, "start")).toMatchObject({ status: "running" });
  expect(leases).toHaveLength(1);
  const { url = "" } = states.at(-1) ?? {};
  expect(previews.portsForScope(scope)).toEqual([Number(new URL(url).port)]);
  expect(states.map(({ revision }) => revision)).toEqual([1, 2]);
});

test("what opened by itself has no network until the user starts it", async () => {
  await previews.action(scope, site, "show");
  await become("running");
  expect(states.at(-1)).toMatchObject({ offline: true });
  await previews.action(scope, site, "show");
  expect(states).toHaveLength(2);
  await previews.action(scope, site, "start");
  expect(states.at(-1)).toMatchObject({ status: "running" });
  expect(states.at(-1)).not.toHaveProperty("offline");
  expect(leases).toHaveLength(1);
});

test("a server that can't be ended says so, and is ended at the next try", async () => {
  await previews.action(scope, site, "start");
  await become("running");
  problems = [new Error("busy"), new Error("busy")];
  await previews.action(scope, site, "stop");
  await vi.waitFor(() => expect(states.at(-1)).toMatchObject({ status: "failed", error: "stop" }));
  expect(previews.active).toBe(true);
  problems = [new Error("busy")];
  await expect(previews.stopAll()).rejects.toThrow("A project preview could not stop.");
  await previews.action(scope, site, "stop");
  await become("stopped");
  expect(previews.active).toBe(false);
});

test("what runs keeps its place in the list, and ends although its folder has gone", async () => {
  await previews.action(scope, site, "start");
  await become("running");
  rmSync(site, { recursive: true });
  expect(await previews.list(scope, [])).toMatchObject([{ status: "running", available: false }]);
  await previews.action(scope, site, "stop");
  await become("stopped");
  expect(await previews.list(scope, [])).toEqual([]);
});

test("a project whose Vite is missing is listed, and says what to do when it is started", async () => {
  writeFileSync(join(site, "package.json"), '{"devDependencies":{"vite":"^8"}}');
  expect(await previews.list(scope, [])).toMatchObject([{ mode: "vite", available: false }]);
  await expect(previews.action(scope, site, "start")).rejects.toThrow(
    "Install this project's Vite dependencies before starting its preview.",
  );
  expect(states).toEqual([]);
});

test.each(["/etc", "site", "/nowhere", `/${"x".repeat(5000)}`])(
  "%.20s is no folder of the chat's",
  async (root) => {
    await expect(previews.action(scope, root, "start")).rejects.toThrow("outside the selected");
    expect(states).toEqual([]);
  },
);
