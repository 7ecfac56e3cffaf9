import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { RunningProgram } from "../program/running-program.ts";
import { startCloud } from "./cloud-program.ts";

const patience = { timeout: 30_000 };

test("a chat of the cloud has a window of its own, which takes files and ends with the account", async () => {
  const home = mkdtempSync(join(tmpdir(), "zundra-window-"));
  const { service, environment } = await startCloud();
  const program = await RunningProgram.start(home, [], environment);
  onTestFinished(async () => {
    await program.quit();
    await service.close();
    await vi.waitFor(() => rmSync(home, { recursive: true, force: true }), patience);
  });
  await program.pageIsThere();
  await program.signIn("Ada");
  const uid = String(await program.inPage("zundra.identity.status().then(({ user }) => user.uid)"));
  const { chats } = service.account(uid);
  const { id } = chats.add({ title: "Harbour" });
  chats.send(id, { text: "Where is it?" });
  chats.say(id, "Down the hill.");
  chats.end(id);

  const cloud = (call: string, ...args: unknown[]) =>
    program.inPage(`zundra.workspaceCloud.${call}(...${JSON.stringify([uid, ...args])})`);
  expect(await cloud("openWindow", id)).toBe(true);
  await program.pageIsThere(1);
  const text = () => program.inPage("document.body.textContent", 1);
  await vi.waitFor(async () => expect(await text()).toContain("Down the hill."), patience);

  const dataBase64 = Buffer.from("89504e470d0a1a0a", "hex").toString("base64");
  const image = (await cloud("uploadContent", id, { name: "a.png", dataBase64 })) as { id: string };
  expect(image).toMatchObject({ name: "a.png", kind: "image", size: 8 });
  expect(await cloud("attachmentImage", id, image.id)).toBe(`data:image/png;base64,${dataBase64}`);

  await program.inPage("void zundra.identity.signOut()");
  const windows = () => program.do(({ shell }) => shell.windows.all().length);
  await vi.waitFor(async () => expect(await windows()).toBe(1), patience);
});
