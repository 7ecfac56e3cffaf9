import { expect, test } from "vitest";
import { openPageStore } from "../../../../tests/doubles/page-store.ts";

async function openWithProjects() {
  const opened = await openPageStore();
  for (const name of ["sea", "moon"]) await opened.store.projects.addProjectAt(`/home/ada/${name}`);
  opened.store.projects.clearProject();
  return opened;
}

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
  const selection = { repository: true, current: "tides", detached: false, branches: ["tides"] };
  main.answer({
    "git:switch": () => selection,
    "git:create-worktree": () => ({ ...selection, cwd: "/home/ada/sea-tides" }),
  });
  store.projects.useProject("prj_sea");
  store.composer.setDraft("Why?");
  await store.projects.selectBranch("/home/ada/sea", "tides");
  expect(store.getSnapshot()).toMatchObject({ draft: "Why?", config: { cwd: "/home/ada/sea" } });
  await store.projects.selectBranch("/home/ada/sea", "tides", true);
  expect(store.getSnapshot()).toMatchObject({ draft: "", config: { cwd: "/home/ada/sea-tides" } });
});
