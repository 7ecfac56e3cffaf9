import { expect, it } from "vitest";
import { buildSidebarGroups } from "./sidebar-groups.ts";
import type { SidebarOptions } from "./sidebar-groups.ts";

const day = (number: number) => `2026-01-0${number}T00:00:00.000Z`;
const chat = (id: string, cwd: string, updated: number, more = {}) => ({
  id,
  title: `Chat ${id}`,
  scope: "folder",
  cwd,
  updatedAt: day(updated),
  ...more,
});

const projects = [
  { id: "web", name: "Website", cwd: "/p/web", createdAt: day(1) },
  { id: "old", name: "Old", cwd: "/p/old", createdAt: day(1), state: "archived" },
  { id: "gone", name: "Gone", cwd: "/p/gone", createdAt: day(1), state: "removed" },
];
const chats = [
  chat("a", "/p/web", 2, { projectId: "web" }),
  chat("b", "/p/web/", 3, { pinned: true }),
  chat("c", "/f/notes", 4),
  chat("d", "/f/notes/", 5),
  chat("e", "/p/web", 6, { projectId: "other", module: "work" }),
  chat("f", "/p/old", 2, { projectId: "old", pinned: true }),
  chat("g", "/p/gone", 2, { projectId: "gone" }),
  chat("h", "", 2, { scope: "scratch" }),
  chat("i", "/p/web", 1, { archived: true }),
  chat("j", "/p/web", 7, { pinned: true }),
];

const ids = (list: { id: string }[]) => list.map(({ id }) => id).join(" ");

function lists(module: "work" | "code", options?: SidebarOptions) {
  const groups = buildSidebarGroups(chats, projects, module, options);
  return {
    pinned: ids(groups.pinned),
    projects: groups.projects.map((group) => `${group.id}: ${ids(group.chats)}`),
    recent: ids(groups.recent),
    count: groups.count,
  };
}

it("puts chats under their project or folder, the newest first, and pinned ones apart", () => {
  expect(lists("code")).toEqual({
    pinned: "j b",
    projects: ["folder:/f/notes/: d c", "web: a"],
    recent: "",
    count: 5,
  });
});

it("lists in the work module what has no project of its own", () => {
  expect(lists("work")).toEqual({ pinned: "j b", projects: [], recent: "e g h", count: 3 });
});

it("keeps the pinned chats of archived projects with them", () => {
  expect(lists("code", { archived: true })).toEqual({
    pinned: "f",
    projects: ["old: f", "web: i"],
    recent: "",
    count: 2,
  });
});

it("finds chats by title, folder and project, and projects by name", () => {
  expect(lists("code", { query: " WEBS" })).toMatchObject({ projects: ["web: a"], count: 3 });
  expect(lists("code", { query: "notes" })).toMatchObject({ projects: ["folder:/f/notes/: d c"] });
  expect(lists("code", { query: "nothing" })).toMatchObject({ projects: [], count: 0 });
});

it("follows the user's own order unless the newest come first", () => {
  const options = { pinnedOrder: ["project:web", "chat:b"], pinnedProjects: ["folder:/f/notes/"] };
  expect(lists("code", options).pinned).toBe("b j");
  expect(lists("code", options).projects).toEqual(["folder:/f/notes/: d c", "web: a"]);
  expect(lists("code", { pinnedOrder: ["project:web"] }).projects[0]).toBe("web: a");
  expect(lists("code", { ...options, sort: "updated" }).pinned).toBe("j b");
});
