import type { ChatRecord } from "@zundra/protocol/records/chat";
import { expect, test } from "vitest";
import { testWorkbench } from "../../../tests/doubles/test-workbench.ts";
import { ScriptedRuntime } from "../../../tests/doubles/scripted-runtime.ts";
import { ClaudeRuntime } from "./claude-runtime.ts";
import type { ClaudeLauncher } from "./launcher.ts";

const launcher = { isNative: false, open: async () => ({ tool: { version: "2.1" } }) };
const claude = new ClaudeRuntime({
  launcher: launcher as unknown as ClaudeLauncher,
  prepare: async () => ({}),
});
const session = (engineVersion: string) => ({ sessionId: "a", seenTurns: 1, engineVersion });

test("who finds a newer Claude Code in their chat is told so once", async () => {
  const agent = new ScriptedRuntime();
  const { workbench, events, close } = testWorkbench(agent);
  const chat = workbench.chats.create();
  const send = async (sessions: ChatRecord["agentSessions"]) => {
    agent.readiness = await claude.prepare({ ...chat, agentSessions: sessions });
    await workbench.turns.send(chat.id, { text: "Hello" });
    await workbench.turns.running(chat.id)?.ended;
    return events.splice(0).filter(({ type }) => type === "runtime-session-transition");
  };
  expect(await send(undefined)).toEqual([]);
  expect(await send({ claude: session("2.0") })).toMatchObject([
    { message: expect.stringContaining("continuing with your chat history") as string },
  ]);
  expect(await send({ claude: session("2.1") })).toEqual([]);
  const both = { ...session("2.0"), previousVersions: { "2.1": session("2.1") } };
  expect(await send({ claude: both })).toEqual([]);
  await close();
});
