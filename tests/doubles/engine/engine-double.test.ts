import { mkdtempSync, readFileSync, realpathSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, beforeEach, expect, onTestFinished, test } from "vitest";
import { type GeminiDouble, startGeminiDouble } from "../gemini-api.ts";
import { type BadLuck, type EngineDouble, installEngineDouble } from "./engine-double.ts";
import { type Message, PlainClient } from "./plain-client.ts";
import {
  type Permission,
  plainEnvironment,
  plainHome,
  type PlainHome,
  type Rules,
} from "./plain-home.ts";

import { everythingServer, startSafeToolServer } from "./safe-tool-server.ts";

let folder: string;
let work: string;
let engine: EngineDouble;
let gemini: GeminiDouble;
let home: PlainHome;

beforeAll(async () => {
  folder = realpathSync(mkdtempSync(join(tmpdir(), "engine-double-")));
  engine = installEngineDouble(join(folder, "bin"));
  gemini = await startGeminiDouble();
});
beforeEach(() => {
  work = mkdtempSync(join(folder, "work-"));
});
afterAll(async () => {
  await gemini.close();
  rmSync(folder, { recursive: true, force: true });
});

const greeting = {
  protocolVersion: 1,
  clientInfo: { name: "zundra", title: "Zundra", version: "0.2.9" },
  clientCapabilities: {
    fs: { readTextFile: false, writeTextFile: false },
    terminal: false,
    elicitation: { form: {}, url: {} },
    session: { compaction: {}, notices: {} },
  },
};

function start(
  permission: Permission = "ask",
  permissions: Rules = {},
  more: string[] = [],
  variables: Record<string, string> = {},
): PlainClient {
  home = plainHome(engine, folder, work, permission, permissions);
  const flag = permission === "full" ? "--dangerously-skip-permissions" : "--sandbox";
  const args = ["acp", flag, ...more, "--disable-telemetry", "--log-file", "/dev/null"];
  const environment = { ...plainEnvironment(engine, home.home, gemini), ...variables };
  return new PlainClient(engine.executable, args, work, environment);
}

const text = (content: string) => ({ type: "text", text: content });
const systemPrompt = { mode: "append", content: [text("Be kind.")] };

/** Greets the engine and opens a session, a new one or that of an earlier process. */
async function open(
  client: PlainClient,
  known?: string,
  mcpServers: object[] = [],
): Promise<string> {
  await client.request("initialize", greeting);
  const parameters = { cwd: work, mcpServers, systemPrompt };
  if (!known) {
    const { result } = await client.request("session/new", parameters);
    return result!.sessionId as string;
  }
  await client.request("session/resume", { sessionId: known, ...parameters });
  return known;
}

const say = (client: PlainClient, sessionId: string, words: string) =>
  client.request("session/prompt", { sessionId, prompt: [text(words)] });

async function close(client: PlainClient, sessionId: string): Promise<void> {
  await client.request("session/close", { sessionId });
  expect(await client.end()).toBe(0);
  expect(client.oddities).toEqual([]);
}

const textOf = (client: PlainClient) =>
  client
    .updates("agent_message_chunk")
    .map(({ content }) => (content as { text: string }).text)
    .join("");

test("a conversation goes on in a new process", async () => {
  gemini.script("Do you know me?", [{ text: "You said hello." }]);
  const first = start();
  const session = await open(first);
  const { result } = await say(first, session, "Hello there");
  expect(result).toMatchObject({ stopReason: "end_turn", usage: { outputTokens: 4 } });
  expect(textOf(first)).toBe("Hello!");
  await close(first, session);
  const second = start();
  await open(second, session);
  await say(second, session, "Do you know me?");
  expect(textOf(second)).toBe("You said hello.");
  const seen = gemini
    .contentRequests()
    .at(-1)!
    .contents!.map(({ parts }) => parts![0]!.text);
  expect(seen).toEqual(["Hello there", "Hello!", "Do you know me?"]);
  await close(second, session);
  expect(engine.faults()).toEqual([]);
});

test("a file is written when the user allows it", async () => {
  const file = join(work, "note.txt");
  const call = { name: "write_file", args: { TargetFile: file, CodeContent: "Hi" } };
  gemini.script("Write it", [{ calls: [call] }, { text: "Written." }]);
  const client = start();
  const asked: Message[] = [];
  client.answer = (message) => {
    asked.push(message);
    const options = message.params!.options as { optionId: string }[];
    const outcome = { outcome: "selected", optionId: options[0]!.optionId };
    return { result: { outcome } };
  };
  const session = await open(client);
  await say(client, session, "Write it");
  expect(readFileSync(file, "utf8")).toBe("Hi");
  expect(asked).toMatchObject([{ params: { toolCall: { name: "write_file", kind: "edit" } } }]);
  expect(client.updates("tool_call_update").map(({ status }) => status)).toEqual([
    "in_progress",
    "completed",
  ]);
  await close(client, session);
  expect(engine.faults()).toEqual([]);
});

test("steering is read before the next answer, and a stop ends the turn", async () => {
  engine.set({ scripts: [{ prompt: "Wait", steps: [{ pauseMs: 300, text: "I waited." }] }] });
  gemini.script("Be quick", [{ calls: [{ name: "wait", args: { seconds: 60 } }] }]);
  const client = start("full");
  const session = await open(client);
  const turn = say(client, session, "Wait for me");
  const steering = await say(client, session, "Be quick");
  expect(steering.result).toEqual({ stopReason: "end_turn" });
  await expect.poll(() => client.updates("tool_call")).toHaveLength(1);
  client.send({ method: "session/cancel", params: { sessionId: session } });
  expect((await turn).result).toMatchObject({ stopReason: "cancelled" });
  await close(client, session);
  expect(engine.faults()).toEqual([]);
});

test("a helper goes on after the answer, and hooks tell when all is done", async () => {
  const help = { name: "invoke_subagent", args: { Prompt: "Help me", Background: true } };
  gemini.script("Get help", [{ calls: [help] }, { text: "It will come." }]);
  gemini.script("Help me", [{ calls: [{ name: "finish", args: { result: 42 } }] }]);
  gemini.script("has ended: 42", [{ text: "It came." }]);
  const client = start("full");
  const session = await open(client);
  await say(client, session, "Get help");
  expect(textOf(client)).toBe("It will come.");
  const lastStop = () =>
    engine.record("hook").findLast(({ event }) => event === "Stop")?.input as
      { conversationId: string; fullyIdle: boolean; transcriptPath: string } | undefined;
  await expect.poll(lastStop).toMatchObject({ conversationId: session, fullyIdle: true });
  expect(readFileSync(lastStop()!.transcriptPath, "utf8")).toContain("It came.");
  expect(textOf(client)).toBe("It will come.");
  await close(client, session);
  expect(engine.faults()).toEqual([]);
});

test("hooks deny a call, change it, and put more before the model", async () => {
  const write = { name: "write_file", args: { TargetFile: "a.txt", CodeContent: "" } };
  gemini.script("Try it", [{ calls: [write] }, { text: "Tried." }]);
  const client = start("full");
  home.answerHook("PreInvocation", {
    injectSteps: [{ systemMessage: { systemMessage: "Look!" } }],
  });
  home.answerHook("PreToolUse", { decision: "deny", reason: "Not today." });
  const session = await open(client);
  await say(client, session, "Try it");
  const [prompt, , result] = gemini.contentRequests().at(-1)!.contents!;
  expect(prompt!.parts).toEqual([{ text: "Try it" }, { text: "Look!" }]);
  expect(result!.parts![0]!.functionResponse!.response).toEqual({ error: "Not today." });
  await close(client, session);
  const second = start("full");
  const overwrite = { TargetFile: join(work, "b.txt") };
  home.answerHook("PreToolUse", { decision: "auto_approve", overwrite });
  await say(second, await open(second, session), "Try it");
  expect(readFileSync(overwrite.TargetFile, "utf8")).toBe("");
  await second.end();
  expect(engine.faults()).toEqual([]);
});

test("tools of servers over standard input and over https are called", async () => {
  const server = await startSafeToolServer();
  onTestFinished(server.close);
  engine.set({ certificates: [server.certificate] });
  const calls = ["near", "far"].map((name) => ({
    name: `mcp_${name}_echo`,
    args: { message: `It is ${name}` },
  }));
  gemini.script("Call both", [{ calls }, { text: "Called." }]);
  const client = start("full", {}, ["--process-per-session"]);
  const near = { name: "near", command: process.execPath, args: [everythingServer], env: [] };
  const far = { type: "http", name: "far", url: server.url, headers: [] };
  const session = await open(client, undefined, [near, far]);
  await say(client, session, "Call both");
  const results = gemini.contentRequests().at(-1)!.contents!.at(-1)!.parts!;
  expect(results.map(({ functionResponse }) => functionResponse!.response)).toEqual([
    { output: "Echo: It is near" },
    { output: "Echo: It is far" },
  ]);
  expect(client.updates("tool_call")[1]).toMatchObject({
    name: "mcp_far_echo",
    rawInput: { ServerName: "far", ToolName: "echo", Arguments: { message: "It is far" } },
  });
  await close(client, session);
  expect(engine.faults()).toEqual([]);
});

test("bad luck strikes by name, once and where it should", async () => {
  const harmless = ["splitCharacter", "wrongTypes", "foreignUpdates", "quota", "interrupted"];
  const lines = ["emptyLine", "noJson", "idNull", "resultAndError", "errorNoCode", "unknownAnswer"];
  const struck = () => new Set(engine.record("luck").map(({ name }) => name));
  engine.strike(...[...harmless, ...lines].map((name) => ({ name })));
  engine.strike({ name: "slow", at: "initialize", value: 1 }, { name: "lateUpdates" });
  const client = start();
  await say(client, await open(client), "Hello");
  await expect.poll(struck).toEqual(new Set([...harmless, ...lines, "slow", "lateUpdates"]));
  expect(JSON.stringify(client.received)).toContain("☃");
  expect(client.oddities.join("\n")).toMatch(/end of JSON[^]+something is odd/);
  await client.end();

  const deadly: [BadLuck, number | null][] = [
    [{ name: "halfLine" }, 0],
    [{ name: "exits", at: "session/new", value: 7 }, 7],
    [{ name: "dies", at: "PreInvocation" }, null],
    [{ name: "dies", at: "answered" }, null],
  ];
  for (const [luck, status] of deadly) {
    engine.strike(luck);
    const victim = start();
    void open(victim).then((session) => say(victim, session, "Hello"));
    expect(await victim.ended).toBe(status);
  }
  expect(engine.faults()).toEqual([]);
});

/** What the engine holds against a process, which has to be gone for it. */
async function faultOf(client: PlainClient): Promise<string> {
  expect(await client.ended).toBe(1);
  const own = engine.record("fault").filter(({ pid }) => pid === client.pid);
  expect(own).toHaveLength(1);
  return String(own[0]!.text);
}

test("whoever breaks the rules of the wire is refused, and told of in a sentence", async () => {
  const starts: [string, () => PlainClient][] = [
    ["Wrong arguments", () => start("ask", {}, ["--verbose"])],
    ["holds SSH_AUTH_SOCK", () => start("ask", {}, [], { SSH_AUTH_SOCK: "/tmp/agent" })],
    ["TMPDIR is /tmp", () => start("ask", {}, [], { TMPDIR: "/tmp" })],
    ["outside the sandbox", () => start("ask", { deny: [] })],
    ["no list of rules", () => start("full", { allow: ["anything"] })],
    ['There is no agent "nobody"', () => start("ask", {}, ["--agent", "nobody"])],
  ];
  for (const [fault, begin] of starts) expect(await faultOf(begin())).toContain(fault);

  const session = { cwd: work, mcpServers: [], systemPrompt };
  const lines: [string, (client: PlainClient, sessionId: string) => unknown][] = [
    ["no JSON", (client) => client.write("\n")],
    ["no JSON", (client) => client.write(Buffer.from([0x22, 0xff, 0x22, 10]))],
    ["no message", (client) => client.write("[]\n")],
    ["unknown member", (client) => client.send({ method: "session/cancel", extra: 1 })],
    ["comes twice", (client) => client.send({ id: 1, method: "initialize", params: greeting })],
    ["initialize comes twice", (client) => client.request("initialize", greeting)],
    ["Nobody asked", (client) => client.send({ id: 77, result: {} })],
    ["Nobody serves session/load", (client) => client.request("session/load", session)],
    ["A second session", (client) => client.request("session/new", session)],
    ["params.cwd is missing", (client) => client.request("session/new", { mcpServers: [] })],
    [
      "Nothing runs",
      (client, id) => client.send({ method: "session/cancel", params: { sessionId: id } }),
    ],
    ["Another session", (client) => say(client, "somebody", "Hello")],
    ["is not string", (client, id) => say(client, id, 5 as never)],
    [
      "is unknown",
      (client, sessionId) => client.request("session/close", { sessionId, now: true }),
    ],
    [
      "_meta is unknown",
      (client, sessionId) => client.request("session/close", { sessionId, _meta: {} }),
    ],
    [
      "is empty",
      (client, sessionId) => client.request("session/prompt", { sessionId, prompt: [] }),
    ],
    [
      "is default already",
      (client, sessionId) =>
        client.request("session/set_config_option", {
          sessionId,
          configId: "mode",
          value: "default",
        }),
    ],
    [
      "more than one text",
      (client, sessionId) => {
        void say(client, sessionId, "Hello");
        return client.request("session/prompt", { sessionId, prompt: [text("a"), text("b")] });
      },
    ],
  ];
  for (const [fault, speak] of lines) {
    const client = start();
    void speak(client, await open(client));
    expect(await faultOf(client)).toContain(fault);
  }
});
