import { mkdtempSync, rmSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { RunningProgram } from "../program/running-program.ts";
import { startCloud } from "./cloud-program.ts";

test("pages reach the cloud's stream and files by themselves, and nothing else", async () => {
  const home = mkdtempSync(join(tmpdir(), "zundra-policy-"));
  const { service, environment } = await startCloud();
  const foreign = createServer((_, response) => {
    response.setHeader("access-control-allow-origin", "*").end("foreign");
  }).listen(0, "127.0.0.1");
  const program = await RunningProgram.start(home, [], environment);
  onTestFinished(async () => {
    await program.kill();
    foreign.close();
    await service.close();
    await vi.waitFor(() => rmSync(home, { recursive: true, force: true }), 30_000);
  });
  const account = service.account("ada");
  const chat = account.chats.add();
  const file = { id: "a", name: "a.txt", mimeType: "text/plain", size: 3, sha256: "" };
  file.sha256 = "ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad";
  const plan = account.attachments.plan(chat, file) as {
    upload: { url: string; headers: Record<string, string> };
  };

  await program.pageIsThere();
  /** Gives what came, or how it failed. */
  const inPage = (code: string) =>
    program.inPage(`(async () => ${code})().catch(({ name }) => name)`);
  const { "content-length": _, ...headers } = plan.upload.headers;
  const put = JSON.stringify({ method: "PUT", headers, credentials: "omit" });
  const store = JSON.stringify(plan.upload.url);
  const upload = `(await fetch(${store}, { ...${put}, body: new Blob(["abc"]) })).status`;
  expect(await inPage(upload)).toBe(200);
  const stream = `${service.url.replace("http", "ws")}/v1/workspace/stream`;
  const open = `new Promise((done) => {
    const socket = new WebSocket("${stream}");
    socket.onopen = () => done("open");
    socket.onerror = () => done("refused");
  })`;
  expect(await inPage(open)).toBe("open");
  const { port } = foreign.address() as AddressInfo;
  for (const address of [`http://127.0.0.1:${port}`, service.url]) {
    expect(await inPage(`(await fetch("${address}")).text()`)).toBe("TypeError");
  }
});
