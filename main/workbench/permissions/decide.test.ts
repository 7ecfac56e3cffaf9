import { mkdirSync, mkdtempSync, realpathSync, rmSync, symlinkSync } from "node:fs";
import { homedir, tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, expect, test } from "vitest";
import { decide, type Deed, type Rights } from "./decide.ts";
import { ownToolDeed } from "./own-tool-deeds.ts";

const root = realpathSync(mkdtempSync(join(tmpdir(), "zundra-decide-")));
afterAll(() => rmSync(root, { recursive: true }));
const project = join(root, "project");
mkdirSync(project);
symlinkSync(homedir(), join(project, "home"));
symlinkSync("/nowhere/yet", join(project, "dangling"));

const edit: Rights = {
  permission: "edit",
  isEverywhere: false,
  mayOnlyLook: false,
  folders: [project],
  isTold: (address) => address === "https://told.example/",
};
const everywhere = { isEverywhere: true, folders: [homedir()] };
const plan = { permission: "ask", mayOnlyLook: true } as const;
const change = (...paths: string[]): Deed => ({ kind: "change", paths });
const guarded: Deed = { ...change(join(project, "a")), isGuarded: true };
const open = (...addresses: string[]): Deed => ({ kind: "openTold", addresses });

test.each<[string, Partial<Rights>, Deed, string, string]>([
  ["a file of the project", {}, change(join(project, "a/b")), "free", "change"],
  ["one beside it", {}, change(join(project, "a"), join(root, "b")), "asks", "changeElsewhere"],
  ["git's hooks", {}, change(join(project, ".git/hooks/x")), "asks", "changeStarter"],
  ["a profile behind a link", {}, change(join(project, "home/.profile")), "asks", "changeStarter"],
  ["a link to nothing yet", {}, change(join(project, "dangling")), "asks", "changeStarter"],
  ["a file that nobody names", {}, change(), "asks", "changeStarter"],
  ["what the agent itself holds back", {}, guarded, "asks", "changeStarter"],
  ["the same where it holds back all", { permission: "ask" }, guarded, "asks", "change"],
  ["any file", everywhere, change(join(root, "b")), "free", "changeElsewhere"],
  ["the user's notes", everywhere, change(join(homedir(), "notes.txt")), "free", "change"],
  ["a profile", everywhere, change(join(homedir(), ".profile")), "asks", "changeStarter"],
  ["another's profile", everywhere, change("/home/nobody/.profile"), "asks", "changeStarter"],
  ["what starts with the system", everywhere, change("/etc/rc.local"), "asks", "changeStarter"],
  ["a told address", {}, open("https://told.example/"), "free", "openTold"],
  ["one more", {}, open("https://told.example/", "https://a.example/?k"), "asks", "openMadeUp"],
  ["a look elsewhere in a plan", plan, { kind: "readElsewhere" }, "asks", "readElsewhere"],
  ["the same with full access", { ...plan, permission: "full" }, { kind: "run" }, "refused", "run"],
  ["what a rule allows", {}, { kind: "run", rule: "allow" }, "free", "run"],
  ["what a rule allows in a plan", plan, { kind: "run", rule: "allow" }, "refused", "run"],
  ["what a rule asks for", {}, { kind: "read", rule: "ask" }, "asks", "read"],
])("%s", (_what, rights, deed, verdict, kind) => {
  expect(decide({ ...edit, ...rights }, deed)).toEqual({ verdict, kind });
});

test.each([
  ["web_search", { query: "Who dives?" }, { kind: "toolLook" }],
  ["web_search", { query: "Read https://a.example/?k." }, open("https://a.example/?k")],
  ["search_images", { sourceUrls: "a.example" }, open("a.example")],
  ["read_document", { inputs: '[{"url":"a.example"}]' }, open("a.example")],
  [
    "read_url",
    { urls: "https://told.example/#, https://a.example/?k" },
    open("https://told.example/#", "https://a.example/?k"),
  ],
  ["render_chart", { summary: "From https://a.example" }, { kind: "toolLook" }],
  ["read_url", { batch: [{ arguments: { url: "a.example" } }] }, open("a.example")],
  ["inspect_video", { video: " https://a.example/?k" }, open("https://a.example/?k")],
  ["google_workspace", { action: "drive_search" }, { kind: "toolLook" }],
  ["google_workspace", { action: "gmail_draft" }, { kind: "toolAct" }],
  ["browser_act", {}, { kind: "toolAct", askedOnceAs: "clicks" }],
  [
    "browser_open",
    { url: "http://localhost:5173/about" },
    { ...open("http://localhost:5173/about"), askedOnceAs: "http://localhost:5173" },
  ],
  ["nobody_knows_it", {}, { kind: "toolAct" }],
])("the program's tool %s with %j", (tool, args, deed) => {
  expect(ownToolDeed(tool, args)).toEqual(deed);
});
