import { afterEach, beforeEach, expect, test } from "vitest";
import { CloudDevice } from "../../../tests/doubles/cloud-device.ts";
import { serviceForTests } from "../../../tests/doubles/workspace-service/service-for-tests.ts";

const all = serviceForTests();
let desk: CloudDevice;
beforeEach(() => {
  desk = new CloudDevice(all.service);
});
afterEach(() => desk.close());

test("a page follows what happens in a chat", async () => {
  const client = await desk.open();
  const doc = await client.documents.get("chat");
  expect(doc.chat.title).toBe("New chat");
  all.ada.chats.send("chat", { text: "Hi" });
  all.ada.chats.say("chat", "Hello ", "there");
  all.ada.chats.end("chat");
  await expect.poll(() => client.documents.live("chat")?.chat.status).toBe("idle");
  await expect
    .poll(() => client.documents.live("chat"))
    .toEqual(JSON.parse(JSON.stringify(all.ada.chats.get("chat").document)));
});
