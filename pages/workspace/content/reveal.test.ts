import { t } from "@zundra/localization/strings";
import { expect, test } from "vitest";
import { canRevealPath, revealOrDownloadAction } from "./reveal.ts";

const attachment = "zundra-attachment:0f8fad5b-d9cb-469f-a165-70867728950e";

const chats = [
  { id: "local", cwd: "/p", projectId: "here" },
  { id: "offline", cwd: "/p", projectId: "away" },
  { id: "cloud", cwd: "cloud://w" },
];
const projects = [
  { id: "here", storageMode: "local", available: true },
  { id: "away", storageMode: "local", available: false },
];
const snapshot = { chats, projects, identity: { status: "signed-in" } };

test.each([
  ["local", "a.txt", {}, true],
  ["offline", "a.txt", {}, false],
  ["cloud", "a.txt", {}, false],
  ["cloud", "/Users/me/a.txt", { platform: "mac" }, true],
  ["local", "/Users/me/a.txt", { client: "web" }, false],
  ["local", "/tmp/zundra-cloud-lease-1/workspace/a.txt", {}, false],
  ["local", attachment, {}, false],
])("in the %s chat, can %s be shown in its folder?", (chatId, path, page, expected) => {
  expect(canRevealPath(snapshot, chatId, path, page)).toBe(expected);
  const shown = "platform" in page ? "Reveal in Finder" : "Show in folder";
  const label = expected ? shown : "Download image";
  expect(revealOrDownloadAction(snapshot, chatId, path, "image", t, page).label).toBe(label);
});
