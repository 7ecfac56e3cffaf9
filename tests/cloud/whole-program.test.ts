import { mkdtempSync, rmSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from "vitest";
import type { WorkspaceService } from "../doubles/workspace-service/workspace-service.ts";
import { RunningProgram } from "../program/running-program.ts";
import { Person } from "../road/person.ts";
import { startCloud } from "./cloud-program.ts";

const patience = { timeout: 30_000 };

let home: string;
let service: WorkspaceService;
let program: RunningProgram;
let uid: string;

/** All tests share one start, with Ada signed in. */
beforeAll(async () => {
  home = mkdtempSync(join(tmpdir(), "zundra-cloud-"));
  const cloud = await startCloud();
  ({ service } = cloud);
  program = await RunningProgram.start(home, [], cloud.environment);
  await program.pageIsThere();
  await program.signIn("Ada");
  uid = String(await program.inPage("zundra.identity.status().then(({ user }) => user.uid)"));
});
afterAll(async () => {
  await program.quit();
  await service.close();
  await vi.waitFor(() => rmSync(home, { recursive: true, force: true }), patience);
});

/** Gives what came, or how it failed. */
const outcome = (code: string) =>
  program.inPage(`(async () => ${code})().catch(({ name }) => name)`);

test("pages reach the cloud's stream and files by themselves, and nothing else", async () => {
  const foreign = createServer((_, response) => {
    response.setHeader("access-control-allow-origin", "*").end("foreign");
  }).listen(0, "127.0.0.1");
  onTestFinished(() => void foreign.close());
  const account = service.account(uid);
  const chat = account.chats.add();
  const file = { id: "a", name: "a.txt", mimeType: "text/plain", size: 3, sha256: "" };
  file.sha256 = "ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad";
  const plan = account.attachments.plan(chat, file) as {
    upload: { url: string; headers: Record<string, string> };
  };

  const { "content-length": _, ...headers } = plan.upload.headers;
  const put = JSON.stringify({ method: "PUT", headers, credentials: "omit" });
  const store = JSON.stringify(plan.upload.url);
  const upload = `(await fetch(${store}, { ...${put}, body: new Blob(["abc"]) })).status`;
  expect(await outcome(upload)).toBe(200);
  const stream = `${service.url.replace("http", "ws")}/v1/workspace/stream`;
  const open = `new Promise((done) => {
    const socket = new WebSocket("${stream}");
    socket.onopen = () => done("open");
    socket.onerror = () => done("refused");
  })`;
  expect(await outcome(open)).toBe("open");
  const { port } = foreign.address() as AddressInfo;
  for (const address of [`http://127.0.0.1:${port}`, service.url]) {
    expect(await outcome(`(await fetch("${address}")).text()`)).toBe("TypeError");
  }
});

const membership = (sku: string, interval: string, amount: number) => ({
  kind: "membership",
  sku,
  name: "Plus",
  interval,
  amount,
  currency: "usd",
  credits: 1900,
  storageBytes: 50 * 1024 ** 3,
});

test("the account shows its plans and storage, and no foreign page is opened to pay", async () => {
  const here = new Person(program);
  const plans = [
    membership("plus", "month", 900),
    membership("pro_1", "month", 2400),
    membership("pro_2", "year", 24_000),
  ];
  service.strike({
    name: "altered",
    at: "GET /v1/workspace/billing",
    times: 100,
    value: (text) => {
      const answer = JSON.parse(text) as { offers: object[] };
      return JSON.stringify({ ...answer, offers: [...answer.offers, ...plans] });
    },
  });
  expect(service.account(uid).quotaBytes).toBeGreaterThan(0);
  await here.presses("ctrl+comma");
  await here.clicks("Account");
  await here.sees("Used of");
  await here.clicks("Upgrade");
  await here.sees("$24 / month");
  await here.clicks("Yearly");
  await here.sees("$240 / year");
  service.strike({
    name: "altered",
    at: "POST /v1/workspace/billing/checkout",
    value: () => JSON.stringify({ url: "https://pay.example.org/" }),
  });
  await here.clicks("Choose plan");
  await here.sees("Purchases are being set up.");
  await here.presses("Escape");
  await here.seesNoMore("Yearly");
  await here.clicks("Add storage");
  await here.sees("100 GiB");
  await here.presses("Escape", "Escape");
});

test("a chat of the cloud has a window of its own, which takes files and ends with the account", async () => {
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
