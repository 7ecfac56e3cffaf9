import { createHash } from "node:crypto";
import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { BridgeRequest } from "@zundra/protocol/bridge";
import { expect, onTestFinished, test } from "vitest";
import type { BrowserScope } from "./agent-tab.ts";
import type { BrowserUse } from "./browser-use.ts";
import { CloudBrowserHost } from "./cloud-browser-host.ts";

const text = "Dear shop";
const sha256 = createHash("sha256").update(text).digest("hex");
const base64 = (part: string) => Buffer.from(part).toString("base64");

function openHost() {
  const home = mkdtempSync(join(tmpdir(), "zundra-cloud-pages-"));
  onTestFinished(() => rmSync(home, { recursive: true, force: true }));
  const calls: { scope: BrowserScope; name: string; args: unknown }[] = [];
  const answers: unknown[][] = [];
  const agents = {
    async callAndWait(scope: BrowserScope, name: string, args: unknown) {
      calls.push({ scope, name, args });
      const workspacePath = join(scope.workspace, "list.csv");
      writeFileSync(workspacePath, "a,b");
      return { status: "ready", tabId: "tab", downloads: [{ workspacePath }] };
    },
    endTurn: async () => {},
    handovers: { resolve: async (...answer: unknown[]) => answers.push(answer) > 0 },
  };
  const host = new CloudBrowserHost(home, agents as unknown as BrowserUse);
  const ask = (method: string, params: object, turnId = "turn") =>
    host.request(
      "ada",
      { method: `bridge.browser.${method}`, chatId: "chat", turnId, params } as BridgeRequest,
      AbortSignal.timeout(10_000),
    );
  const write = (params: object) => ask("transfer", { operation: "write", ...params });
  return { host, ask, write, calls, answers };
}

test("an agent elsewhere sends a file in pieces, uploads it and gets back what its page saved", async () => {
  const { host, ask, write, calls } = openHost();
  const first = { transferId: "letter", offset: 0, size: 9, sha256, name: "../letter.txt" };
  expect(await write({ ...first, data: base64("Dear ") })).toEqual({
    received: 5,
    complete: false,
  });
  await expect(write({ ...first, data: base64("Dear ") })).rejects.toThrow("conflict");
  const early = ask("call", {
    name: "browser_upload",
    arguments: { tabId: "tab", ref: "@e1", paths: ["letter"] },
  });
  await expect(early).rejects.toThrow("scope");
  const rest = { transferId: "letter", offset: 5, data: base64("shop") };
  expect(await write(rest)).toEqual({ received: 9, complete: true });

  const answer = (await ask("call", {
    name: "browser_upload",
    arguments: { tabId: "tab", ref: "@e1", paths: ["letter"] },
  })) as { downloads: [{ transferId: string }] };
  const { scope, args } = calls[0]!;
  const [path] = (args as { paths: [string] }).paths;
  expect(readFileSync(path, "utf8")).toBe(text);
  expect(await scope.validateFile(path)).toBe(path);
  await expect(scope.validateFile(join(scope.workspace, "list.csv"))).rejects.toThrow("scope");

  const [{ transferId }] = answer.downloads;
  const read = { operation: "read", transferId, offset: 1 };
  expect(await ask("transfer", read)).toEqual({ data: base64(",b"), offset: 1, size: 3 });
  await expect(ask("transfer", read, "another turn")).rejects.toThrow("scope");

  expect(host.owns("ada", "chat", "turn")).toBe(true);
  await ask("end", {});
  expect(host.owns("ada", "chat", "turn")).toBe(false);
  await host.stop();
  expect(existsSync(path)).toBe(false);
});

test.each([
  ["no first piece", { offset: 5 }, "scope"],
  ["more than was said", { size: 2 }, "scope"],
  ["too large", { size: 2 ** 40 }, "scope"],
  ["a folder's name", { name: ".." }, "scope"],
  ["other bytes", { sha256: "0".repeat(64) }, "integrity"],
])("a file is refused: %s", async (_what, wrong, code) => {
  const { write } = openHost();
  const whole = { transferId: "letter", offset: 0, size: 9, sha256, name: "letter.txt" };
  await expect(write({ ...whole, data: base64(text), ...wrong })).rejects.toThrow(code);
});

test("an answer from elsewhere counts for its account alone", async () => {
  const { host, ask, answers } = openHost();
  expect(await ask("answer", { id: "step", decision: "continue" })).toEqual({ accepted: true });
  expect(answers).toEqual([["chat", "step", "continue", "ada"]]);
  expect(host.owns("ada", "chat", "turn")).toBe(false);
});
