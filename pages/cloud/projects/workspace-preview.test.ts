import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { CloudComputer } from "../../../tests/doubles/cloud-computer.ts";
import { serviceForTests } from "../../../tests/doubles/workspace-service/service-for-tests.ts";

const all = serviceForTests();
let computer: CloudComputer;
beforeEach(async () => {
  all.ada.chats.add({ id: "chat" });
  computer = new CloudComputer(all.service);
  await computer.open();
});
afterEach(() => {
  computer.close();
  vi.unstubAllGlobals();
});

const open = () => computer.pages[0]!.api.workspacePreview!.open!("chat", 5173, "/?a=1");
const sandbox = "https://preview-sandbox.zundra.test/p/";

test("a chat that was put away is woken to show what its program serves", async () => {
  expect((await open()).url).toMatch(new RegExp(`^${sandbox}[\\da-f-]{36}/5173/#`));
});

test.each([
  ["another host", (url: string) => url.replace("preview-sandbox", "preview-sandbox.evil")],
  ["another port", (url: string) => url.replace("/5173/", "/22/")],
  ["a query", (url: string) => url.replace("#", "?next=https://evil.example#")],
  ["a name", (url: string) => url.replace("https://", "https://ada@")],
])("an address with %s isn't shown", async (_what, change) => {
  await open();
  all.service.strike({ name: "altered", at: "POST /v1/sessions/:chat/preview", value: change });
  await expect(open()).rejects.toThrow("Invalid project preview binding");
});
