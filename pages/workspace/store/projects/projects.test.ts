import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { openPageStore } from "../../../../tests/doubles/page-store.ts";
import type { WorkspaceController } from "../workspace-controller.ts";

beforeEach(() => {
  const stored = new Map<string, string>();
  vi.stubGlobal("localStorage", {
    getItem: (name: string) => stored.get(name) ?? null,
    setItem: (name: string, value: string) => stored.set(name, value),
  });
});
afterEach(() => vi.unstubAllGlobals());

async function openWithProjects() {
  const opened = await openPageStore();
  for (const name of ["sea", "moon"]) await opened.store.projects.addProjectAt(`/home/ada/${name}`);
  opened.store.projects.clearProject();
  return opened;
}

const tidesBranch = { repository: true, current: "tides", detached: false, branches: ["tides"] };

const names = (projects: readonly { name: string; state?: string }[]) =>
  projects.map(({ name, state }) => (state ? `${name} ${state}` : name));

test("what was begun comes along into a project; another project's own stays there", async () => {
  const { store } = await openWithProjects();
  const { projects, composer, getSnapshot } = store;
  composer.setDraft("Why tides?");
  projects.useProject("prj_sea");
  expect(getSnapshot()).toMatchObject({
    draft: "Why tides?",
    module: "code",
    projectId: "prj_sea",
    config: { scope: "folder", cwd: "/home/ada/sea" },
  });
  projects.useProject("prj_moon");
  expect(getSnapshot()).toMatchObject({ draft: "", config: { cwd: "/home/ada/moon" } });
  composer.setDraft("Why phases?");
  projects.useProject("prj_sea");
  expect(getSnapshot()).toMatchObject({ draft: "Why tides?", projectId: "prj_sea" });
  projects.clearProject();
  expect(getSnapshot()).toMatchObject({
    draft: "Why tides?",
    module: "work",
    projectId: null,
    config: { scope: "scratch", cwd: null },
  });
});

test("a change that the program refuses is taken back; the others stay", async () => {
  const { program, store } = await openWithProjects();
  const { projects, getSnapshot } = store;
  store.chatList.toggleProjectPin("prj_sea");
  program.next("projects:remove", "refused");
  const removing = projects.removeProject("prj_sea");
  const renaming = projects.renameProject("prj_moon", " Moon ");
  store.chatList.toggleProjectPin("prj_moon");
  expect(names(getSnapshot().projects)).toEqual(["Moon"]);
  await Promise.all([removing, renaming]);
  expect([names(getSnapshot().projects).toSorted(), getSnapshot().pinnedProjects]).toEqual([
    ["Moon", "sea"],
    ["prj_sea", "prj_moon"],
  ]);
  await projects.setProjectArchived("prj_sea", true);
  expect(names(getSnapshot().projects).toSorted()).toEqual(["Moon", "sea archived"]);
});

test("a project is deleted with its chats, or comes back with them", async () => {
  const { program, store } = await openWithProjects();
  const chat = program.chats.add({ title: "Tides", scope: "folder", cwd: "/home/ada/sea" });
  await store.chatList.refreshList();
  await store.chats.selectChat(chat.id);
  const plan = { id: "prj_sea", name: "sea", cwd: "/home/ada/sea", archived: false };
  const shown = () => {
    const { chats, projects, selected } = store.getSnapshot();
    return [chats.length, projects.length, selected];
  };
  const planPromise = Promise.resolve({ ...plan, chatIds: [chat.id], hasActiveChats: true });
  const refused = store.projects.deleteProject({ ...plan, chatIds: [] }, { planPromise });
  expect(shown()).toEqual([1, 1, chat.id]);
  await expect(refused).rejects.toThrow("deleteProject.busy");
  expect(shown()).toEqual([1, 2, chat.id]);

  await store.projects.deleteProject({ ...plan, chatIds: [chat.id] });
  expect([...shown(), program.chats.records.size]).toEqual([0, 1, null, 0]);
});

test("a branch in a folder of its own is where the next chat works", async () => {
  const { main, store } = await openWithProjects();
  main.answer({
    "git:switch": () => tidesBranch,
    "git:create-worktree": () => ({ ...tidesBranch, cwd: "/home/ada/sea-tides" }),
  });
  store.projects.useProject("prj_sea");
  store.composer.setDraft("Why?");
  await store.projects.selectBranch("/home/ada/sea", "tides");
  expect(store.getSnapshot()).toMatchObject({ draft: "Why?", config: { cwd: "/home/ada/sea" } });
  await store.projects.selectBranch("/home/ada/sea", "tides", true);
  expect(store.getSnapshot()).toMatchObject({ draft: "", config: { cwd: "/home/ada/sea-tides" } });
});

const ways: [string, (store: WorkspaceController) => unknown][] = [
  ["in a project", ({ projects }) => projects.useProject("prj_moon")],
  ["in the other module", ({ chats }) => chats.activateModule("code", { restore: false })],
  ["in none", ({ chats }) => chats.newChat()],
  ["in a new worktree", ({ projects }) => projects.selectBranch("/home/ada/sea", "tides", true)],
];

test.each(ways)(
  "a new chat %s has no more rights than were last chosen anywhere",
  async (_way, begin) => {
    const { main, program, store, reopen } = await openWithProjects();
    main.answer({
      "git:create-worktree": () => ({ ...tidesBranch, cwd: "/home/ada/sea-tides" }),
    });
    const place = { scope: "folder", cwd: "/home/ada/sea" } as const;
    const { id } = program.chats.add({ ...place, title: "Tides", permission: "full" });
    await store.agents.changeChat({ permission: "full" });
    await store.chats.selectChat(id);
    await (await reopen()).agents.changeChat({ permission: "ask" });
    await begin(store);
    expect(store.getSnapshot()).toMatchObject({ selected: null, config: { permission: "ask" } });
  },
);

test("a chat that moves to a new worktree goes on as before", async () => {
  const { main, program, store } = await openWithProjects();
  main.answer({ "git:create-worktree": () => ({ ...tidesBranch, cwd: "/home/ada/sea-tides" }) });
  const choices = { model: "gemini-4-argon", permission: "ask", executionMode: "plan" } as const;
  const { id } = program.chats.add({ title: "Tides", cwd: "/home/ada/sea", ...choices });
  await store.chats.selectChat(id);
  await store.projects.selectBranch("/home/ada/sea", "tides", true);
  expect(store.getSnapshot()).toMatchObject({ selected: null, config: choices });
});
