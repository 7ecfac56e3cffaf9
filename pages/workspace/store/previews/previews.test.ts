import type { PreviewView } from "@zundra/protocol/records/previews";
import type { ProjectRecord } from "@zundra/protocol/records/projects";
import type { TurnItem } from "@zundra/protocol/records/turn";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { settled } from "../../../../tests/doubles/manual-clock.ts";
import { openPageStore } from "../../../../tests/doubles/page-store.ts";
import { projectPreviewItem } from "../../facts/artifacts/canvas-items.ts";

beforeEach(() => {
  const stored = new Map<string, string>();
  vi.stubGlobal("localStorage", {
    getItem: (name: string) => stored.get(name) ?? null,
    setItem: (name: string, value: string) => stored.set(name, value),
  });
});
afterEach(() => vi.unstubAllGlobals());

const site: PreviewView = {
  root: "/w/site",
  title: "site",
  entryPaths: ["/w/site/index.html"],
  mode: "static",
  available: true,
  status: "stopped",
  revision: 0,
};
const app: PreviewView = {
  ...site,
  root: "/w/app",
  title: "app",
  entryPaths: ["/w/app/index.html"],
  mode: "vite",
};

async function openWithProjects(...projects: PreviewView[]) {
  const opened = await openPageStore();
  const { main, program } = opened;
  const actions: string[] = [];
  let revision = 0;
  main.answer({
    "project-preview:list": () => Promise.resolve(projects),
    "project-preview:action": (_scope, root, action) => {
      actions.push(`${action} ${root}`);
      const known = projects.find((project) => project.root === root) ?? site;
      return Promise.resolve({ ...known, status: "starting", revision: (revision += 1) });
    },
    "chats:read-file": (_chatId, path) => {
      const name = path.split("/").at(-1) ?? "";
      return { kind: "text", path, name, ext: ".html", size: 1, content: "x", truncated: false };
    },
  });
  const { id } = program.chats.add({ title: "Lanterns", cwd: "/w", scope: "folder" });
  const openChat = async (store = opened.store) => {
    await store.chatList.refreshList();
    await store.chats.selectChat(id);
    await settled();
    return store;
  };
  await openChat();
  return { ...opened, id, actions, openChat };
}

type Opened = Awaited<ReturnType<typeof openWithProjects>>;

test("what is looked at starts by itself, but never a program, nor what the user has stopped", async () => {
  const { store, actions, reopen, openChat } = await openWithProjects(site, app);
  store.canvas.openCanvas(projectPreviewItem(app));
  store.canvas.openCanvas(projectPreviewItem(site));
  store.canvas.openCanvas(projectPreviewItem(site));
  await settled();
  expect(actions).toEqual(["show /w/site"]);
  await store.previews.controlProjectPreview("/w/site", "stop");

  const later = await openChat(await reopen());
  later.canvas.openCanvas(projectPreviewItem(site));
  await settled();
  expect(actions).toEqual(["show /w/site", "stop /w/site"]);
});

test("the newest news of a project count, whichever way they come", async () => {
  const { main, program, store } = await openWithProjects(site);
  const state = () => store.getSnapshot().projectPreviews?.[0];
  const url = "http://127.0.0.1:7/";
  const running = { root: "/w/site", status: "running", revision: 5, url } as const;
  program.tell({ type: "project-preview", state: running });
  await store.previews.refreshProjectPreviews();
  expect(state()).toMatchObject({ status: "running", url });
  program.tell({
    type: "project-preview",
    state: { root: "/w/site", status: "stopped", revision: 4 },
  });
  expect(state()).toMatchObject({ status: "running" });

  main.answer({ "project-preview:list": () => Promise.reject(new Error("No disk.")) });
  expect(await store.previews.refreshProjectPreviews()).toHaveLength(1);
  store.chats.newChat();
  expect(state()).toBeUndefined();
});

test("a project that is removed before its first chat takes its tab with it", async () => {
  const { main, program, store } = await openWithProjects(site);
  const project = { id: "p", name: "w", cwd: "/w", createdAt: "2026-01-01" };
  let projects: ProjectRecord[] = [project];
  main.answer({ "projects:list": () => projects });
  await store.projects.refreshProjects();
  store.projects.useProject("p");
  await settled();
  store.canvas.openCanvas(projectPreviewItem(site));
  expect(store.getSnapshot()).toMatchObject({ canvasOpen: true, projectPreviews: [site] });
  projects = [{ ...project, state: "removed" }];
  program.tell({ type: "projects-updated" });
  await settled();
  expect(store.getSnapshot()).toMatchObject({ canvasOpen: false, canvasItem: null });
});

const changed = (path: string): TurnItem => ({
  id: path,
  type: "fileChange",
  status: "completed",
  changes: [{ path, kind: "update", diff: `+${path}` }],
});
const answer = (text: string): TurnItem => ({ id: text, type: "agentMessage", text });

test.each([
  ["a change in a project opens it", [changed("/w/site/app.js")], "/w/site"],
  [
    "changes in two projects open none",
    [changed("/w/site/a.js"), changed("/w/app/a.js")],
    undefined,
  ],
  [
    "a link to one of them decides",
    [changed("/w/site/a.js"), changed("/w/app/a.js"), answer("See [it](/w/app)")],
    "/w/app",
  ],
  ["a page beside the projects opens itself", [changed("/w/table.html")], "/w/table.html"],
  ["a document in a project is part of it", [changed("/w/site/notes.pdf")], undefined],
  [
    "one that the answer leads to opens",
    [changed("/w/site/notes.pdf"), answer("[Notes](/w/site/notes.pdf)")],
    "/w/site/notes.pdf",
  ],
])("%s", async (_name, items, expected) => {
  const { program, store, id } = await openWithProjects(site, app);
  program.chats.send(id, { text: "Make it" });
  for (const item of items) program.chats.item(id, item);
  program.chats.end(id);
  for (let turn = 0; turn < 4; turn += 1) await settled();
  const { canvasOpen, canvasItem } = store.getSnapshot();
  expect(canvasOpen ? (canvasItem?.projectRoot ?? canvasItem?.filePath) : undefined).toBe(expected);
});

test("what was closed beside a new chat stays closed when its first turn ends", async () => {
  const { main, program, store } = await openWithProjects(site);
  store.chats.newChat();
  store.canvas.openCanvas(projectPreviewItem(site));
  store.canvas.closeCanvas();
  const { id } = program.chats.add({ title: "Later", cwd: "/w", scope: "folder" });
  main.answer({ "chats:create": () => structuredClone(program.chats.get(id)) });
  store.composer.setDraft("Make it");
  await store.sending.send();
  await settled();
  expect(store.getSnapshot().selected).toBe(id);
  program.chats.item(id, changed("/w/site/app.js"));
  await settled();
  program.chats.end(id);
  for (let turn = 0; turn < 4; turn += 1) await settled();
  expect(store.getSnapshot().canvasOpen).toBe(false);
});

test("a static page that is looked at is loaded again after a change", async () => {
  const running = { ...site, status: "running", revision: 1, url: "http://127.0.0.1:7/" } as const;
  const { program, store, id } = await openWithProjects(running);
  store.canvas.openCanvas(projectPreviewItem(running, id));
  const take = async (item: TurnItem) => {
    program.chats.send(id, { text: "Change it" });
    program.chats.item(id, item);
    program.chats.end(id);
    for (let turn = 0; turn < 4; turn += 1) await settled();
    return store.getSnapshot().canvasItem;
  };
  expect(await take(changed("/w/other.md"))).not.toHaveProperty("refreshToken");
  expect(await take(changed("/w/site/app.js"))).toMatchObject({
    kind: "project",
    refreshToken: program.chats.get(id).turns.at(-1)?.id,
  });
});

/** A turn that only ran commands, as the record of its files tells of it. */
const byCommand = async ({ program, id }: Opened, ...paths: string[]) => {
  program.chats.send(id, { text: "Change it" });
  const turn = program.chats.get(id).turns.at(-1);
  const file = { kind: "update", beforeHash: null, afterHash: null } as const;
  const files = paths.map((path) => ({ ...file, path, relativePath: path }));
  if (turn) turn.checkpoint = { turnId: turn.id, createdAt: "2026-01-01", files };
  program.chats.end(id);
  for (let step = 0; step < 4; step += 1) await settled();
};

test("a project that commands have made is found, whatever the user has open", async () => {
  const projects: PreviewView[] = [];
  const opened = await openWithProjects(...projects);
  const { main, store, id } = opened;
  await store.canvas.openCanvasFile(id, "/w/notes.md");
  const asked: unknown[] = [];
  main.answer({
    "project-preview:list": (_scope, paths) => {
      asked.push(paths);
      return Promise.resolve([site]);
    },
  });
  await byCommand(opened, "/w/site/style.css", "/w/site/index.html");
  expect(asked[0]).toEqual(["/w/site/index.html"]);
  const { projectPreviews, canvasItem } = store.getSnapshot();
  expect([projectPreviews, canvasItem?.filePath]).toEqual([[site], "/w/notes.md"]);
});

test("a static page shows what a command has changed, also while another window has the focus", async () => {
  const running = { ...site, status: "running", revision: 1, url: "http://127.0.0.1:7/" } as const;
  const opened = await openWithProjects(running);
  const { main, program, store, id } = opened;
  store.canvas.openCanvas(projectPreviewItem(running, id));
  await main.tell("app:window-state", { active: false });
  await byCommand(opened, "/w/site/style.css");
  const refreshToken = program.chats.get(id).turns.at(-1)?.id;
  expect(store.getSnapshot().canvasItem).toMatchObject({ refreshToken });
});
