import { spawnSync } from "node:child_process";
import { readFileSync, renameSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { get } from "node:http";
import { dirname, join } from "node:path";
import type { PreviewState } from "@zundra/protocol/records/previews";
import { afterEach, beforeAll, expect, test, vi } from "vitest";
import { WebSocket } from "ws";
import { previewCookie, previewKey } from "../../main/workbench/projects/previews/preview-door.ts";
import { ScriptedRuntime } from "../doubles/scripted-runtime.ts";
import { testWorkbench, type TestWorkbench } from "../doubles/test-workbench.ts";
import { addFiles, folderWith, install, vitePackage } from "./vite-project.ts";

const pageOrigin = "https://pages.test";
const files = {
  "package.json": vitePackage,
  "index.html": '<!doctype html><title>L</title><script type="module" src="/main.js"></script>',
  "main.js": 'import.meta.hot?.accept(); document.title = "one";',
  ".env": "SECRET=1",
};
let root = "";
let bench: TestWorkbench;

beforeAll(() => {
  root = folderWith(files, "lan terns \u200fנר");
  install(root, "vite");
  return () => rmSync(dirname(root), { recursive: true, force: true });
}, 60_000);

afterEach(async () => {
  await bench.close();
  rmSync(join(root, "vite.config.js"), { force: true });
});

function open(cwd = root) {
  bench = testWorkbench(new ScriptedRuntime(() => {}), { pageOrigins: [pageOrigin] });
  const { workbench, events } = bench;
  const chatId = workbench.chats.create({ scope: "folder", cwd }).id;
  const states = () =>
    events.flatMap((event) => (event.type === "project-preview" ? [event.state] : []));
  const become = (status: PreviewState["status"]) =>
    vi.waitFor(
      () => {
        const state = states().at(-1);
        if (state?.status !== status) throw new Error(`It is ${JSON.stringify(state)}.`);
        return state;
      },
      { timeout: 40_000, interval: 50 },
    );
  const act = (action: "start" | "restart" | "stop") =>
    workbench.previews.action({ chatId }, root, action);
  return { workbench, chatId, states, become, act };
}

function ask(url: string, headers: Record<string, string> = {}) {
  return new Promise<{ status: number; text: string }>((resolve, reject) => {
    const known = { Cookie: previewCookie(previewKey, new URL(url).port), ...headers };
    get(url, { agent: false, headers: known }, (response) => {
      let text = "";
      response.setEncoding("utf8").on("data", (part: string) => (text += part));
      response.on("end", () => resolve({ status: response.statusCode ?? 0, text }));
    }).on("error", reject);
  });
}

/** Dead ones that nobody has buried don't count. */
function runningAmong(pids: string): string {
  const { stdout } = spawnSync("ps", ["-o", "stat=", "-p", pids], { encoding: "utf8" });
  return stdout.replace(/^Z.*\n?/gm, "");
}

test("a project's own Vite serves its page to this computer alone, and tells of every change", async () => {
  const { become, act, workbench, chatId } = open();
  expect(await workbench.previews.list({ chatId }, [])).toMatchObject([
    { root, mode: "vite", available: true, status: "stopped", revision: 0 },
  ]);
  await act("start");
  const { url = "" } = await become("running");
  const frame = { "Sec-Fetch-Site": "cross-site", "Sec-Fetch-Dest": "iframe" };
  expect(await ask(url, { ...frame, Referer: `${pageOrigin}/` })).toMatchObject({ status: 200 });
  expect(await ask(`${url}main.js`)).toMatchObject({
    status: 200,
    text: expect.stringContaining("one") as string,
  });
  expect(await ask(`${url}node_modules/vite/dist/client/env.mjs`)).toMatchObject({ status: 200 });
  for (const [path, headers] of [
    ["", { ...frame, Referer: "https://elsewhere.test/" }],
    ["", { Host: `localhost:${new URL(url).port}` }],
    [".env", {}],
    ["@fs/etc/hostname", {}],
    ["main.js", { Origin: "https://elsewhere.test" }],
    ["main.js", { Cookie: "" }],
  ] as const) {
    expect({ path, ...(await ask(url + path, headers)) }).toMatchObject({ path, status: 403 });
  }

  const client = await ask(`${url}@vite/client`);
  const token = /wsToken = "([^"]+)"/.exec(client.text)?.[1] ?? "";
  const socket = new WebSocket(`${url.replace("http", "ws")}?token=${token}`, "vite-hmr", {
    origin: url.slice(0, -1),
    headers: { cookie: previewCookie(previewKey, new URL(url).port) },
  });
  const heard: string[] = [];
  socket.on("message", (data: Buffer) => heard.push(data.toString()));
  await vi.waitFor(() => expect(heard.join()).toContain("connected"), 10_000);
  writeFileSync(join(root, "main.js"), files["main.js"].replace("one", "two"));
  await vi.waitFor(() => expect(heard.join()).toContain("/main.js"), 20_000);
  socket.close();

  await act("restart");
  await become("starting");
  expect((await become("running")).url).toBe(url);
  await act("stop");
  await become("stopped");
  await expect(ask(url)).rejects.toThrow("ECONNREFUSED");
});

test("a part of a workspace has the others that it names, without their secrets, and no more", async () => {
  const workspace = dirname(root);
  const { become, act } = open(workspace);
  const ui = { "package.json": "{}", "ui.js": "one", "ui.key": "secret" };
  for (const name of ["ui", "other"]) {
    addFiles(join(workspace, name), ui);
    symlinkSync(join(workspace, name), join(root, "node_modules", name));
  }
  addFiles(root, { "package.json": vitePackage.replace("{", '{"dependencies":{"ui":"*"},') });
  await act("start");
  const { url = "" } = await become("running");
  const statusOf = async (path: string) => (await ask(`${url}@fs${workspace}/${path}`)).status;
  expect(await statusOf("ui/ui.js")).toBe(200);
  expect(await statusOf("ui/ui.key")).toBe(403);
  expect(await statusOf("other/ui.js")).toBe(403);
});

const configure = (plugin: string) =>
  writeFileSync(join(root, "vite.config.js"), `export default { plugins: [{ ${plugin} }] }`);

test("a configuration that changes later counts, too, and can't lead out of the folder either", async () => {
  const { become, act } = open();
  configure("name: 'none'");
  await act("start");
  const { url = "" } = await become("running");
  const answers = (answer: object) =>
    vi.waitFor(async () => expect(await ask(url)).toMatchObject(answer), 20_000);
  configure("name: 'mark', transformIndexHtml: () => 'marked'");
  await answers({ status: 200, text: expect.stringContaining("marked") as string });
  configure("name: 'away', config: () => ({ root: '/tmp' })");
  await answers({ status: 403 });
});

test.each([
  ["throws", "throw new Error('no')"],
  ["moves its root", "export default { plugins: [{ config: () => ({ root: '/tmp' }) }] }"],
  ["ends the process", "process.exit(0)"],
])("a configuration that %s makes the start fail", async (_name, config) => {
  const { become, act } = open();
  writeFileSync(join(root, "vite.config.js"), config);
  await act("start");
  expect(await become("failed")).toMatchObject({ error: "start" });
});

test("a talkative project runs, and leaves no child behind when it is stopped or dies", async () => {
  const { become, act, workbench } = open();
  const pidFile = join(root, "child.pid");
  const config = `
    import { spawn } from "node:child_process";
    import { writeFileSync } from "node:fs";
    const child = spawn("sleep", ["600"], { stdio: "ignore" });
    writeFileSync(${JSON.stringify(pidFile)}, process.pid + "," + child.pid);
    for (let line = 0; line < 20000; line += 1) console.log("x".repeat(200));
    export default {};`;
  addFiles(root, { "vite.config.js": config });
  const pids = () => readFileSync(pidFile, "utf8");
  await act("start");
  await become("running");
  await act("stop");
  await become("stopped");
  expect(runningAmong(pids())).toBe("");

  await act("start");
  await become("running");
  process.kill(parseInt(pids()), "SIGKILL");
  expect(await become("failed")).toMatchObject({ error: "exit" });
  expect(runningAmong(pids())).toBe("");
  expect(workbench.previewServers.active).toBe(false);
});

test("a project that never starts can be stopped, and ends with the last chat in its folder", async () => {
  const { become, act, workbench, chatId, states } = open();
  writeFileSync(
    join(root, "vite.config.js"),
    "await new Promise(() => setInterval(() => {}, 1e6))",
  );
  await act("start");
  await act("stop");
  await become("stopped");
  expect(states().map(({ status }) => status)).toEqual(["starting", "stopping", "stopped"]);

  await act("start");
  await workbench.chats.delete(chatId);
  await become("stopped");
});

test("what runs can be stopped when the chat's folder has moved", async () => {
  const { become, act } = open();
  await act("start");
  await become("running");
  renameSync(root, `${root}-moved`);
  try {
    await expect(act("restart")).rejects.toThrow("The project folder has moved.");
    await act("stop");
    await become("stopped");
  } finally {
    renameSync(`${root}-moved`, root);
  }
});
