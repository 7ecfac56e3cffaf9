import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test } from "vitest";
import { ManualClock, settled } from "../../../../tests/doubles/manual-clock.ts";
import type { RuntimeTurnInput, TurnHappening } from "../../contracts/runtime-contract.ts";
import type { ZundraAcpConnection } from "../acp/acp-connection.ts";
import type { EngineRuntimeOptions } from "../engine-options.ts";
import { EngineSession } from "../session/engine-session.ts";
import { EnginePrompt } from "./engine-prompt.ts";

const option = (id: string, value: string) => ({ id, currentValue: value, options: [{ value }] });

/** A prompt of which the test itself answers the requests. */
async function openPrompt() {
  const clock = new ManualClock();
  const asked: ((answer: object) => void)[] = [];
  const connection = {
    running: true,
    request: (method: string, _params: unknown, options?: { onAnswer?: () => void }) => {
      if (method !== "session/prompt") return Promise.resolve({});
      return new Promise((resolve) => {
        asked.push((answer) => {
          options?.onAnswer?.();
          resolve(answer);
        });
      });
    },
    notify: () => undefined,
    stop: async () => undefined,
  } as unknown as ZundraAcpConnection;
  const home = join(tmpdir(), "zundra-no-such-home");
  const session = new EngineSession({
    connection,
    home,
    roots: [tmpdir()],
    version: "1.5.20",
    permissions: { allow: [], ask: [], deny: [] },
    media: { resources: [], nativeAssets: [] },
    skillSources: {},
    hasOwnTools: false,
    resolve: async () => undefined,
    probe: undefined,
    release: async () => undefined,
  });
  session.open("session", [
    option("mode", "default"),
    option("model", "gemini-4-hydrogen"),
    option("thought_level", "high"),
  ]);
  const told: TurnHappening[] = [];
  const input = {
    turnId: "turn",
    prompt: "Hi",
    routingPrompt: "Hi",
    model: "gemini-4-hydrogen",
    effort: "high",
    permission: "ask",
    attachments: [],
  } as unknown as RuntimeTurnInput;
  const prompt = new EnginePrompt({
    input,
    runtime: { clock } as unknown as EngineRuntimeOptions,
    session,
    contextCarried: false,
    tell: (happening) => told.push(happening),
  });
  await prompt.prepare(undefined, new AbortController().signal);
  const ended = prompt.run();
  const say = (text: string) =>
    session.onUpdate?.({ sessionUpdate: "agent_message_chunk", content: { type: "text", text } });
  return { prompt, clock, asked, told, ended, say };
}

test("two pieces of an answer are one message, and nothing of the turn comes after its end", async () => {
  const { asked, told, ended, say } = await openPrompt();
  say("Hel");
  say("lo");
  asked[0]?.({ stopReason: "end_turn", usage: { inputTokens: 3, outputTokens: 1 } });
  say("Too late");
  expect(await ended).toEqual({
    type: "completed",
    status: "completed",
    sessionId: "session",
    engineVersion: "1.5.20",
    model: expect.any(String) as string,
    usage: { inputTokens: 3, outputTokens: 1 },
  });
  const id = expect.any(String) as string;
  expect(told).toEqual([
    { type: "session", sessionId: "session", engineVersion: "1.5.20" },
    { type: "item", item: { id, type: "agentMessage", status: "inProgress", text: "" } },
    { type: "delta", itemId: id, kind: "text", delta: "Hel" },
    { type: "delta", itemId: id, kind: "text", delta: "lo" },
    { type: "item", item: { id, type: "agentMessage", status: "completed" } },
  ]);
});

test("a further message that the engine never answers holds the turn for half a minute at most", async () => {
  const { prompt, clock, asked, ended, say } = await openPrompt();
  say("Hello");
  prompt.steer("More").catch(() => undefined);
  asked[0]?.({ stopReason: "end_turn" });
  let isOver = false;
  void ended.then(() => (isOver = true));
  await settled();
  await clock.pass(29_999);
  expect(isOver).toBe(false);
  await clock.pass(1);
  await clock.pass(50);
  expect(await ended).toMatchObject({ status: "completed" });
});
