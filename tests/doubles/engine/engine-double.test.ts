import { mkdtempSync, readFileSync, realpathSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, beforeEach, expect, test } from "vitest";
import { type GeminiDouble, startGeminiDouble } from "../gemini-api.ts";
import { type EngineDouble, installEngineDouble } from "./engine-double.ts";
import { type Message, PlainClient } from "./plain-client.ts";
import { type Permission, plainEnvironment, plainHome, type PlainHome } from "./plain-home.ts";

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

function start(permission: Permission = "ask", permissions?: object): PlainClient {
  home = plainHome(engine, folder, work, permission, permissions);
  const flag = permission === "full" ? "--dangerously-skip-permissions" : "--sandbox";
  const args = ["acp", flag, "--disable-telemetry", "--log-file", "/dev/null"];
  return new PlainClient(
    engine.executable,
    args,
    work,
    plainEnvironment(engine, home.home, gemini),
  );
}

const systemPrompt = { mode: "append", content: [{ type: "text", text: "Be kind." }] };

/** Greets the engine and opens a session, a new one or that of an earlier process. */
async function open(client: PlainClient, known?: string): Promise<string> {
  await client.request("initialize", greeting);
  const parameters = { cwd: work, mcpServers: [], systemPrompt };
  if (!known) {
    const { result } = await client.request("session/new", parameters);
    return result!.sessionId as string;
  }
  await client.request("session/resume", { sessionId: known, ...parameters });
  return known;
}

const say = (client: PlainClient, sessionId: string, text: string) =>
  client.request("session/prompt", { sessionId, prompt: [{ type: "text", text }] });

async function close(client: PlainClient, sessionId: string): Promise<void> {
  await client.request("session/close", { sessionId });
  expect(await client.end()).toBe(0);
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
