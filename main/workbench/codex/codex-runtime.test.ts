import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { t } from "@zundra/localization/strings";
import { UserError } from "@zundra/protocol/user-error";
import { expect, onTestFinished, test, vi } from "vitest";
import { codexDouble } from "../../../tests/doubles/codex.ts";
import {
  NoAccountError,
  type RuntimeEvent,
  type RuntimeTurnInput,
} from "../contracts/runtime-contract.ts";
import { ManualClock } from "../../../tests/doubles/manual-clock.ts";
import { CodexEngine } from "./engine.ts";
import { IdleEngine } from "./idle-engine.ts";
import { CodexRuntime, type CodexRuntimeOptions } from "./codex-runtime.ts";

/** A busy machine is no fault of the code. */
const soon = (check: () => void) => vi.waitFor(check, 20_000);

/** A runtime on the scripted tool, and what it tells. */
function openRuntime(options: Partial<CodexRuntimeOptions> = {}) {
  const root = mkdtempSync(join(tmpdir(), "zundra-codex-"));
  const engine: CodexEngine = new CodexEngine({
    line: "codex",
    root,
    findBinary: async () => codexDouble,
    isBusy: () => runtime.isBusy,
    onUse: () => idle.used(),
  });
  const runtime: CodexRuntime = new CodexRuntime({ engine, ...options });
  const clock = new ManualClock();
  const idle = new IdleEngine({ engine, runtime, clock });
  const events: RuntimeEvent[] = [];
  runtime.onEvent((event) => events.push(event));
  onTestFinished(async () => {
    await runtime.stop();
    rmSync(root, { recursive: true, force: true });
  });
  const input = (prompt: string, more: Partial<RuntimeTurnInput> = {}) => ({
    chatId: "chat",
    turnId: "turn",
    cwd: root,
    permission: "edit",
    scope: "folder",
    executionMode: "default",
    readOnly: false,
    model: "gpt-double",
    effort: "medium",
    prompt,
    fullContext: () => "All that was said.",
    attachments: [],
    extraDirs: [],
    mayWrite: Promise.resolve(),
    ...more,
  });
  return {
    engine,
    runtime,
    clock,
    idle,
    events,
    send: (...order: Parameters<typeof input>) =>
      runtime.send(input(...order) as unknown as RuntimeTurnInput),
    ends: () => events.filter(({ type }) => type === "completed"),
  };
}

test("a tool that dies ends its turns with a sentence, and the next message starts it again", async () => {
  const { send, ends } = openRuntime();
  await send("crash");
  await soon(() => expect(ends()).toHaveLength(1));
  expect(ends()[0]).toMatchObject({
    status: "failed",
    error: new UserError("error.engineStopped").message,
  });
  await send("hello");
  await soon(() => expect(ends()[1]).toMatchObject({ status: "completed" }));
});

test("a tool without work rests until the next message, and a working one doesn't", async () => {
  const { engine, runtime, send, ends } = openRuntime();
  await send("run ls");
  expect(await runtime.rest()).toBe(false);
  await runtime.cancel("chat");
  const rested = engine.rest();
  // It comes while the process ends.
  const next = send("hello");
  expect(await rested).toBe(true);
  await next;
  await soon(() => expect(ends()).toMatchObject([{}, { status: "completed" }]));
  expect(engine.starts).toBe(2);
  expect(await runtime.rest()).toBe(true);
  expect(engine.rpc.running).toBe(false);
});

test("a tool rests ten minutes after its last turn, and starts again for whoever writes", async () => {
  const { engine, runtime, clock, idle, send, ends } = openRuntime();
  await send("run ls");
  await clock.pass(11 * 60_000);
  await runtime.cancel("chat");
  await soon(() => expect(ends()).toHaveLength(1));
  await idle.wake();
  expect(engine.starts).toBe(1);
  await clock.pass(9 * 60_000);
  expect(engine.rpc.running).toBe(true);
  await clock.pass(60_000);
  await soon(() => expect(engine.rpc.running).toBe(false));
  await idle.wake();
  expect(engine.starts).toBe(2);
});

test("a start that is stopped while the folder is recorded never reaches the tool", async () => {
  const { runtime, send, events } = openRuntime();
  const begun = send("hello", { mayWrite: new Promise(() => {}) });
  begun.catch(() => {});
  await soon(() => expect(events).toHaveLength(1));
  await runtime.cancel("chat");
  await expect(begun).rejects.toMatchObject({ name: "AbortError" });
  expect(events).toMatchObject([{ type: "session" }]);
  expect(runtime.isBusy).toBe(false);
});

test("a question is asked in its turn and answered once", async () => {
  const { runtime, send, events, ends } = openRuntime();
  await send("run ls");
  await soon(() => expect(events.at(-1)).toMatchObject({ type: "request" }));
  const { request } = events.at(-1) as Extract<RuntimeEvent, { type: "request" }>;
  runtime.answer("chat", request.id, { decision: "acceptForSession" });
  expect(() => runtime.answer("chat", request.id, { decision: "accept" })).toThrow(
    t("error.requestExpired"),
  );
  await soon(() => expect(ends()).toMatchObject([{ status: "completed" }]));
});

test("a stop ends the turn of a tool that takes no orders any more", async () => {
  const { engine, runtime, send, ends } = openRuntime({ patienceMs: 100 });
  await send("think");
  engine.request("double/go-deaf").catch(() => {});
  await runtime.cancel("chat");
  expect(ends()).toMatchObject([{ status: "interrupted" }]);
});

test("a draft fails as soon as the agent does more than write, and without an account", async () => {
  const { engine, runtime } = openRuntime();
  const payers: string[] = [];
  const draft = (data: string) => {
    const input = { cwd: tmpdir(), model: "gpt-double", system: "Write.", schema: {}, data };
    return runtime.draft(input, new AbortController().signal, (payer) => payers.push(payer));
  };
  await expect(draft("hello")).rejects.toThrow(NoAccountError);
  mkdirSync(engine.home, { recursive: true });
  writeFileSync(join(engine.home, "auth.json"), "{}");
  expect(await draft("hello")).toMatchObject({ text: expect.stringContaining("hello") });
  await expect(draft("run ls")).rejects.toThrow("instead of writing");
  expect(payers).toEqual(["codex-account", "codex-account"]);
  expect(runtime.isBusy).toBe(false);
});
