import { execFile } from "node:child_process";
import {
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { ZundraAcpLifecycle } from "./lifecycle.ts";
import type { HookDecision, HookName, OnHook } from "./records.ts";

let home: string;
let path: string;
beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), "zundra-it's-home-"));
  onTestFinished(() => rmSync(home, { recursive: true }));
  path = join(home, ".gemini/config/hooks.json");
  mkdirSync(join(home, ".gemini/config"), { recursive: true });
});

async function started(onEvent: OnHook = () => undefined) {
  const lifecycle = new ZundraAcpLifecycle(onEvent);
  onTestFinished(() => lifecycle.stop());
  await lifecycle.start(home);
  return lifecycle;
}

type Handler = { command: string };
type Group = Record<HookName, (Handler & { hooks?: Handler[] })[]>;
const hooks = () => JSON.parse(readFileSync(path, "utf8")) as Record<string, Group>;

function commandOf(event: HookName): string {
  const [first] = hooks()["zundra-session-lifecycle"]![event];
  return (first?.hooks?.[0] ?? first)!.command;
}

/** As the engine does it. */
const run = (command: string, input: object) =>
  new Promise<{ status: unknown; output: unknown }>((resolve) => {
    const child = execFile("sh", ["-c", command], { env: {} }, (error, stdout) => {
      resolve({ status: error?.code ?? 0, output: JSON.parse(stdout) });
    });
    child.stdin?.on("error", () => undefined).end(JSON.stringify(input));
  });

test.each<[what: string, HookName, HookDecision, HookDecision]>([
  ["no decision", "PreToolUse", {}, { decision: "allow" }],
  ["an unknown decision", "PreToolUse", { decision: "maybe" as "deny" }, { decision: "allow" }],
  [
    "a long refusal",
    "PreToolUse",
    { decision: "deny", reason: "x".repeat(3000), overwrite: { a: null }, injectSteps: [1] },
    { decision: "deny", overwrite: { a: null }, reason: "x".repeat(2000) },
  ],
  [
    "an injection",
    "PreInvocation",
    { terminationBehavior: "terminate", injectSteps: [{ userMessage: "a" }], decision: "deny" },
    { injectSteps: [{ userMessage: "a" }], terminationBehavior: "terminate" },
  ],
  ["what nobody asked for", "Stop", { decision: "deny" }, {}],
])("%s at %s reaches the engine as it can obey it", async (_what, event, decision, output) => {
  const onEvent = vi.fn<OnHook>(() => decision);
  await started(onEvent);
  const toolCall = { name: "write_file", args: { content: "ü".repeat(1024 * 1024) } };
  const input = { conversationId: "c1", stepIdx: 7, toolCall, error: "", prompt: "secret" };
  expect(await run(commandOf(event), input)).toEqual({ status: 0, output });
  expect(onEvent).toHaveBeenCalledExactlyOnceWith(
    {
      event,
      conversationId: "c1",
      stepIdx: 7,
      callId: "hook-c1-7",
      tool: "write_file",
      arguments: toolCall.args,
      failed: false,
    },
    expect.any(AbortSignal),
  );
});

const toNobody = (command: string) => command.replace(/:\d+\//, ":9/");

test("nothing is allowed where nobody can decide", async () => {
  const input = { conversationId: "c1", toolCall: { id: "1", name: "a" } };
  const refused = { status: 1, output: { decision: "deny" } };
  await started(() => Promise.reject(new Error("failed")));
  const command = commandOf("PreToolUse");
  expect(await run(command, input)).toEqual(refused);
  expect(await run(command, { ...input, conversationId: "../c" })).toEqual(refused);
  const [, script = ""] = /(\.zundra-hook-\S+\.cjs)/.exec(command) ?? [];
  const text = readFileSync(join(home, script), "utf8");
  const [token = ""] = /[\da-f]{64}/.exec(text) ?? [];
  expect(token && command).not.toContain(token);
  writeFileSync(join(home, script), text.replace(token, "0".repeat(64)));
  expect(await run(command, input)).toEqual(refused);

  expect(await run(toNobody(command), input)).toEqual(refused);
  expect(await run(toNobody(commandOf("PreInvocation")), input)).toEqual({
    status: 1,
    output: { terminationBehavior: "terminate" },
  });
});

test("a question that waits ends with the listener, and its decision is no longer asked for", async () => {
  let signal: AbortSignal | undefined;
  const lifecycle = await started((_event, given) => {
    signal = given;
    return new Promise(() => undefined);
  });
  const answer = run(commandOf("PreToolUse"), { conversationId: "c1" });
  await vi.waitFor(() => expect(signal).toBeDefined(), { timeout: 10_000 });
  await lifecycle.stop();
  expect(await answer).toEqual({ status: 1, output: { decision: "deny" } });
  expect(signal?.aborted).toBe(true);
});

test("the hooks of others stay, and ours go without a trace", async () => {
  const lifecycle = await started();
  await lifecycle.stop();
  expect([readdirSync(home), readdirSync(join(home, ".gemini/config"))]).toEqual([[".gemini"], []]);

  const own = { mine: { Stop: [{ type: "command", command: "true" }] } };
  writeFileSync(path, JSON.stringify(own));
  await lifecycle.start(home);
  expect(hooks()).toMatchObject(own);
  writeFileSync(path, JSON.stringify({ ...hooks(), later: {} }));
  await lifecycle.stop();
  expect(hooks()).toEqual({ ...own, later: {} });

  await lifecycle.start(home);
  const changed = { "zundra-session-lifecycle": { enabled: false } };
  writeFileSync(path, JSON.stringify(changed));
  await lifecycle.stop();
  expect(hooks()).toEqual(changed);
});

test("what a killed program has left goes with the next one", async () => {
  await started();
  const lifecycle = await started();
  expect(readdirSync(home)).toHaveLength(2);
  await lifecycle.stop();
  expect([readdirSync(home), hooks()]).toEqual([[".gemini"], {}]);
});

test.each([
  ["a link", () => symlinkSync("/dev/null", path), "The Zundra hooks file was redirected."],
  ["a list", () => writeFileSync(path, "[]"), "The Zundra hooks file is invalid."],
])("hooks that are %s are left alone", async (_what, write, message) => {
  write();
  await expect(started()).rejects.toThrow(message);
});
