import { expect, test, vi } from "vitest";
import { openPageStore } from "../../../tests/doubles/page-store.ts";
import {
  isItem,
  type MenuItem,
  type MenuItems,
  rowsOf,
  sliderOf,
} from "../kit/menus/menu-items.ts";
import type { PromptDialogOptions } from "../kit/prompt-dialog.tsx";
import { chatMenus } from "./chat-menu.ts";
import { composerMenus } from "./composer-menus.ts";
import { modelMenus } from "./model-menus.ts";
import { projectMenus } from "./projects/project-menus.tsx";

const anchor = {} as HTMLElement;

/** All menus of a page; `opened` tells what the last one shows. */
async function openMenus(missing: readonly string[] = []) {
  const { program, store } = await openPageStore({ missing });
  let items: MenuItems = [];
  const prompts: PromptDialogOptions[] = [];
  const tools = {
    store,
    t: (key: string) => key,
    openMenu: (_anchor: HTMLElement, shown: MenuItems) => void (items = shown),
    dialog: (prompt: PromptDialogOptions) => void prompts.push(prompt),
  };
  const opened = () => rowsOf(items).filter(isItem);
  const item = (id: string) => opened().find((row) => row.id === id) as MenuItem;
  return {
    program,
    store,
    prompts,
    item,
    ids: () => opened().map(({ id }) => id),
    slider: () => sliderOf(rowsOf(items)),
    ...chatMenus(tools),
    ...projectMenus(tools),
    ...composerMenus(tools),
    ...modelMenus(tools),
  };
}

test("of a chat at work nothing can be taken away", async () => {
  const menus = await openMenus();
  const { id } = menus.program.chats.add({ title: "Tides", status: "running" });
  await menus.store.chatList.refreshList();
  menus.chatMenu(id, anchor);
  expect(menus.ids()).not.toContain("chat:unread");
  expect(menus.item("chat:archive").disabled).toBe(true);
  expect(menus.item("chat:delete").disabled).toBe(true);
  menus.confirmDeleteChat(id);
  expect(menus.prompts).toEqual([]);
});

test("what is archived isn't pinned or read, and in an archived project it stays there", async () => {
  const menus = await openMenus(["chatExport"]);
  const { chats, projects } = menus.program;
  projects.push({ id: "web", name: "Web", cwd: "/web", createdAt: "", state: "archived" });
  const { id } = chats.add({ archived: true, projectId: "web", scope: "folder", cwd: "/web" });
  await menus.store.chatList.refreshList();
  await menus.store.projects.refreshProjects();
  menus.chatMenu(id, anchor);
  expect(menus.ids()).toEqual(["chat:rename", "chat:share", "chat:duplicate", "chat:delete"]);
});

test("what needs files of a device that is away says when it can be done", async () => {
  const menus = await openMenus();
  const { chats, projects } = menus.program;
  const place = { scope: "folder", cwd: "/web", module: "code" } as const;
  projects.push({ id: "web", name: "Web", cwd: "/web", createdAt: "", storageMode: "local" });
  const { id } = chats.add({ ...place, projectId: "web", threadId: "t" });
  const rows = ["chat:duplicate", "chat:compact", "chat:review"];
  const look = async () => {
    await menus.store.chatList.refreshList();
    await menus.store.projects.refreshProjects();
    menus.chatMenu(id, anchor, "toolbar");
    return rows.map((row) => menus.item(row).disabled && menus.item(row).title);
  };
  expect(await look()).toEqual([false, false, false]);
  Object.assign(projects[0]!, { available: false });
  expect(await look()).toEqual(rows.map(() => "shell.offlineActionUnavailable"));
});

test("on a phone the menu of a chat leads to what stands beside it elsewhere", async () => {
  const menus = await openMenus();
  const { id } = menus.program.chats.add({ title: "Tides" });
  await menus.store.chatList.refreshList();
  Object.assign(menus.store.clientProfile, { shell: "mobile" });
  menus.chatMenu(id, anchor, "toolbar");
  expect(menus.ids().slice(0, 4)).toEqual(["chat:new", "chat:side", "chat:schedule", "chat:pin"]);
  menus.item("chat:schedule").action?.();
  expect(menus.store.getSnapshot().workflowMode).toBe("schedule");
});

test("a chat is deleted once the user has said so", async () => {
  const menus = await openMenus();
  const { chats } = menus.program;
  const { id } = chats.add({ title: "Tides", scope: "scratch" });
  chats.ownFiles.set(id, 3);
  await menus.store.chatList.refreshList();
  menus.confirmDeleteChat(id);
  await vi.waitFor(() => expect(menus.prompts).toHaveLength(1));
  expect(menus.prompts[0]?.message).toBe("deleteChat.body local.chat.filesGo");
  expect(chats.records.size).toBe(1);
  menus.prompts[0]?.submit?.("");
  await vi.waitFor(() => expect(menus.program.chats.records.size).toBe(0));
});

test("the project of the next chat is chosen, or none", async () => {
  const menus = await openMenus();
  menus.projectMenu(anchor);
  expect(menus.ids()).toEqual(["project:new", "project:none"]);
  menus.program.projects.push({ id: "web", name: "Web", cwd: "/web", createdAt: "" });
  await menus.store.projects.refreshProjects();
  menus.projectMenu(anchor);
  menus.item("project:web").action?.();
  menus.projectMenu(anchor);
  expect(menus.item("project:web").checked).toBe(true);
  menus.item("project:none").action?.();
  expect(menus.store.getSnapshot().config.cwd).toBeNull();
});

test("a mode is turned off where it was turned on, and there is only what the program can do", async () => {
  const menus = await openMenus(["schedules", "goals"]);
  menus.plusMenu(anchor);
  expect(menus.ids()).toEqual([
    "context:files",
    "context:folder",
    "mode:plan",
    "workflow:side",
    "action:review",
  ]);
  menus.item("workflow:side").action?.();
  expect(menus.store.getSnapshot().workflowMode).toBe("side");
  menus.plusMenu(anchor);
  expect(menus.item("workflow:side").checked).toBe(true);
  menus.item("workflow:side").action?.();
  expect(menus.store.getSnapshot().workflowMode).toBeNull();
});

test("model and thinking level follow what is chosen", async () => {
  const menus = await openMenus();
  menus.modelMenu(anchor);
  const other = menus.ids().find((id) => !menus.item(id ?? "").checked) ?? "";
  await menus.item(other).action?.();
  menus.modelMenu(anchor);
  expect(menus.item(other).checked).toBe(true);
  menus.effortMenu(anchor);
  await menus.slider()?.onChange("low");
  expect(menus.slider()?.value).toBe("low");
  await menus.slider()?.autoToggle?.onToggle(true);
  expect(menus.slider()).toMatchObject({ autoToggle: { checked: true } });
});
