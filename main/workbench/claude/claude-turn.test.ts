import { existsSync } from "node:fs";
import { t } from "@zundra/localization/strings";
import { expect, onTestFinished, test, vi } from "vitest";
import { ManualClock } from "../../../tests/doubles/manual-clock.ts";
import type { RuntimeTurnInput, TurnHappening } from "../contracts/runtime-contract.ts";
import { ClaudeTurn, type PeerBoundary } from "./claude-turn.ts";
import { fakeClaude } from "./testing/fake-claude.ts";

function open(script: string, peerBoundary?: PeerBoundary) {
  const told: TurnHappening[] = [];
  const clock = new ManualClock();
  const input = {
    prompt: "Hello",
    attachments: [],
    cwd: "/project",
    mayWrite: Promise.resolve(),
  } as unknown as RuntimeTurnInput;
  const turn = new ClaudeTurn({
    input,
    session: { id: "session", isNew: true },
    start: fakeClaude(script),
    peerBoundary,
    tell: (happening) => told.push(happening),
    clock,
  });
  onTestFinished(() => turn.stop());
  return { turn, told, clock };
}

const failed = (error: string) => ({ status: "failed", error });

test.each([
  {
    what: "talks nonsense beside its messages",
    script: `onMessage = () => { print("Warning: {}"); print(""); say(7); say({ type: "news" }); result(); };`,
    end: { status: "completed" },
  },
  {
    what: "says half a message",
    script: `onMessage = () => { print('{"type":"assis'); setInterval(() => {}, 1000); };`,
    end: failed("Claude Code sent an invalid protocol message."),
  },
  {
    what: "leaves without a result",
    script: `onMessage = () => process.exit(0);`,
    end: failed("Claude Code exited before completing the turn (exit 0)."),
  },
  {
    what: "fails for several reasons",
    script: `onMessage = () => result({ is_error: true, errors: ["One", "Two"] });`,
    end: failed("One; Two"),
  },
  {
    what: "passes a failure of the gateway on",
    script: `onMessage = () => result({ is_error: true, result: "API Error: 402 [zundra:credits] None." });`,
    end: failed("[zundra:credits] None."),
  },
])("a turn ends when the tool $what", async ({ script, end }) => {
  const { turn } = open(`begin(); ${script}`);
  await turn.begin(undefined);
  expect(await turn.ended).toEqual(end);
});

test("a turn that can't begin says why, and sends nothing", async () => {
  const refused = open(`begin("error"); onMessage = () => result();`);
  await expect(refused.turn.begin(undefined)).rejects.toThrow(
    "Claude Code rejected the SDK initialization.",
  );
  const silent = open(`onMessage = () => result();`);
  const begun = silent.turn.begin(undefined);
  await Promise.all([
    expect(begun).rejects.toThrow("Claude Code did not initialize in time."),
    silent.clock.pass(30_000),
  ]);
  await silent.turn.stop();
  expect(await silent.turn.ended).toEqual({ status: "interrupted" });
});

test("the tool may end only when nothing waits for the user and no helper works", async () => {
  const { turn, told } = open(`
    begin();
    const task = (subtype, status) =>
      say({ type: "system", subtype, status, task_id: "t", tool_use_id: "c", task_type: "local_agent" });
    onMessage = () => {
      say({ type: "control_request", request_id: "q", request: { subtype: "can_use_tool", tool_name: "Bash", input: {} } });
      task("task_started");
      result();
    };
    onAnswer = ({ response }) => {
      task("task_notification", "completed");
      result({ result: response.behavior, is_error: true });
    };
  `);
  await turn.begin(undefined);
  await vi.waitFor(() => expect(told.map(({ type }) => type)).toContain("request"));
  turn.answer("q", { decision: "accept" });
  expect(() => turn.answer("q", { decision: "accept" })).toThrow(t("error.requestExpired"));
  expect(await turn.ended).toEqual(failed("allow"));
});

test("a tool that doesn't end after its last word is ended, and the turn counts", async () => {
  const { turn, clock } = open(`
    begin();
    process.exit = () => {};
    onMessage = () => { result(); setInterval(() => {}, 1000); };
  `);
  await turn.begin(undefined);
  await vi.waitFor(() => expect(clock.pending).toBe(1));
  await clock.pass(5_000);
  expect(await turn.ended).toEqual({ status: "completed" });
});

test("a tool that falls silent for good doesn't keep its turn", async () => {
  const { turn, clock } = open(`
    begin();
    onMessage = () => { process.stdout.end(); setInterval(() => {}, 1000); };
  `);
  await turn.begin(undefined);
  await vi.waitFor(() => expect(clock.pending).toBe(1));
  await clock.pass(2_000);
  expect(await turn.ended).toMatchObject({ status: "failed" });
});

test("what other chats wrote waits for the next turn when the tool dies before it hears of it", async () => {
  const putBack = vi.fn<() => void>();
  const { turn } = open(
    `begin(); onMessage = () => {
      const request = { subtype: "hook_callback", callback_id: "zundra_peer_boundary", input: {} };
      say({ type: "control_request", request_id: "mail", request });
      process.kill(process.pid, "SIGKILL");
    };`,
    async () => {
      await turn.ended;
      return { text: "Use port 81.", putBack };
    },
  );
  await turn.begin(undefined);
  await vi.waitFor(() => expect(putBack).toHaveBeenCalledOnce());
});

test.runIf(process.platform === "linux")("a tool that dies leaves no command behind", async () => {
  const script = `onMessage = () => {
    const { pid } = require("node:child_process").spawn("sleep", ["60"], { detached: true, stdio: "ignore" });
    require("node:fs").writeSync(1, JSON.stringify({ type: "system", subtype: "init", session_id: String(pid) }) + "\\n");
    process.kill(process.pid, "SIGKILL");
  };`;
  const { turn, told } = open(`begin(); ${script}`);
  await turn.begin(undefined);
  expect(await turn.ended).toMatchObject({ status: "failed" });
  const [session] = told as { sessionId: string }[];
  expect(existsSync(`/proc/${session!.sessionId}/exe`)).toBe(false);
});
