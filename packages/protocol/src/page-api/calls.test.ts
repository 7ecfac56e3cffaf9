import { expect, test } from "vitest";
import {
  ACCOUNT_CHANNELS,
  faultOfAnswer,
  kindOfCall,
  parseCall,
  PUBLIC_CHANNELS,
  TRACKED_CHANNELS,
} from "./calls.ts";
import type { Member } from "./members.ts";
import { common, groups } from "./table.ts";

const rows: [string, Member][] = Object.entries({ "": common, ...groups }).flatMap(
  ([group, members]) =>
    Object.entries(members).map(([name, row]): [string, Member] => [`${group}.${name}`, row]),
);

test("nothing but the known calls goes without an account, holds updates back, or names a stranger", () => {
  expect([...PUBLIC_CHANNELS].toSorted()).toEqual([
    "app:window-state",
    "browser:close",
    "drafts:save",
    "identity:cancel",
    "identity:sign-in",
    "identity:sign-out",
    "identity:status",
    "runtime:retry",
    "runtime:status",
  ]);
  expect([...TRACKED_CHANNELS].toSorted()).toEqual([
    "agents:prepare",
    "chats:attach",
    "chats:export",
    "chats:share-publish",
    "extensions:add-mcp",
    "extensions:import-skill",
    "extensions:install-plugin",
    "extensions:marketplace",
    "extensions:uninstall-plugin",
    "git:create-worktree",
    "git:switch",
    "schedules:create",
    "schedules:create-text",
    "schedules:prepare-prompt",
    "schedules:update",
    "zundra:export-file",
    "zundra:pick-attachments",
    "zundra:upload-content",
  ]);
  const named = rows.filter(([, row]) => "args" in row && row.args.some((a) => "uid" in a));
  const unchecked = named.filter(
    ([, row]) => !ACCOUNT_CHANNELS.has("channel" in row ? row.channel : ""),
  );
  expect(unchecked.map(([name]) => name)).toEqual(["localBridge.reclaim", "localBridge.reconnect"]);
});

const isEvent = ({ kind }: Member) => kind === "event" || kind === "signal";

test("a channel means one thing, and a name that begins with `on` an event", () => {
  const misnamed = rows.filter(([name, row]) => /\.on[A-Z]/.test(name) !== isEvent(row));
  expect(misnamed).toEqual([]);

  const channels = [...new Set(rows.map(([, row]) => row))].flatMap((row) =>
    row.kind === "local" ? [] : [`${isEvent(row) ? "event" : "call"} ${row.channel}`],
  );
  expect(channels.filter((channel, index) => channels.indexOf(channel) !== index)).toEqual([]);
});

test.each<[string, unknown[], unknown[]]>([
  ["chats:list", [], [false]],
  ["chats:attach", ["c"], ["c"]],
  ["chats:attach", ["c", []], ["c", []]],
  ["chats:send", ["c", "hi", [], null, { future: 1 }], ["c", "hi", [], null, { future: 1 }]],
  ["schedules:set-enabled", ["s", "true"], ["s", false]],
  ["google-account:relay-credential", ["u"], ["u"]],
  ["google-account:relay-credential", ["u", null], ["u", null]],
  ["identity:sign-in", ["somebody", ["a", 4]], [undefined, ["a", ""]]],
  ["key:set", [4], [""]],
  ["settings:update", [], [{}]],
  ["app:ready", ["surplus"], []],
])("%s takes %j as %j", (channel, args, clean) => {
  expect(parseCall(channel, args)).toEqual(clean);
});

test.each<[string, unknown[], string]>([
  ["chats:get", [], '"chats:get" was called without a proper "chatId".'],
  ["chats:get", ["c".repeat(5000)], '"chats:get" was called without a proper "chatId".'],
  ["chats:create", [[]], '"chats:create" was called without a proper "options".'],
  ["chats:action", ["c", "explode"], "Unknown chat action."],
  ["chats:export", ["c"], "Choose Markdown or JSON."],
  ["zundra:bridge-resolve", [7, "/tmp"], "Workspace identity changed."],
  ["workbench:event", [], `Pages can't ask for "workbench:event".`],
  ["__proto__", [], `Pages can't ask for "__proto__".`],
])("%s refuses %j", (channel, args, sentence) => {
  expect(() => parseCall(channel, args)).toThrow(new Error(sentence));
});

test("the table tells how a channel is asked, and whether an answer keeps its promise", () => {
  expect(["chats:get", "app:ready", "clipboard:has-image", "app:settings"].map(kindOfCall)).toEqual(
    ["call", "post", "blocking", undefined],
  );
  const project = { id: "p", name: "Site", cwd: "/site", createdAt: "2027-01-01T00:00:00.000Z" };
  expect(faultOfAnswer("projects:list", [{ ...project, future: 1 }])).toBeUndefined();
  expect(faultOfAnswer("projects:list", [{ ...project, cwd: null }])).toContain("cwd");
});
