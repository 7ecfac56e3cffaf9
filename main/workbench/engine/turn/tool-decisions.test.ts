import { mkdirSync, mkdtempSync, realpathSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, expect, test } from "vitest";
import type { RuntimeTurnInput } from "../../contracts/runtime-contract.ts";
import { decide } from "../../permissions/decide.ts";
import type { EngineRuntimeOptions } from "../engine-options.ts";
import type { HookEvent } from "../home/records.ts";
import type { EngineSession } from "../session/engine-session.ts";
import type { EngineWork } from "./engine-work.ts";
import { Helpers } from "./helpers.ts";
import { OpenQuestions } from "./open-questions.ts";
import { ToolCalls } from "./tool-calls.ts";
import { decideToolCall } from "./tool-decisions.ts";
import { ToolScope } from "./tool-scope.ts";

const root = realpathSync(mkdtempSync(join(tmpdir(), "zundra-decisions-")));
const [home, cwd] = [join(root, "home"), join(root, "project")];
const skill = join(home, ".gemini/antigravity-cli/skills/zundra-a-0123456789ab/SKILL.md");
const results = join(home, ".gemini/antigravity-cli/brain/root");
const output = join(results, ".system_generated/steps/3/output.txt");
const builtIn = join(home, ".gemini/antigravity-cli/builtin/skills/automation/SKILL.md");
for (const file of [skill, output, builtIn, join(cwd, "a.txt")]) {
  mkdirSync(join(file, ".."), { recursive: true });
  writeFileSync(file, "text");
}
afterAll(() => rmSync(root, { recursive: true }));

interface Turn extends Partial<RuntimeTurnInput> {
  /** In the conversation of a helper. */
  byHelper?: boolean;
  allow?: string[];
  ask?: string[];
  deny?: string[];
  isStopped?: boolean;
}

const tell = () => undefined;

/** What is decided about a call; "asked" when the user has to say it. */
async function decisionOn(tool: string, args: object, turn: Turn) {
  const { byHelper, allow = [], ask = [], deny = [], isStopped = false, ...input } = turn;
  const session = {
    id: "root",
    home,
    cwd,
    roots: [cwd],
    permissions: { allow, ask, deny },
    hasOwnTools: true,
    toolOutputs: { home, conversationIds: ["root"] },
  } as unknown as EngineSession;
  const helpers = new Helpers({ turnId: "turn", rootId: () => "root", tell });
  const place = { turnId: "turn", cwd, home };
  let wasAsked = false;
  const questions = new OpenQuestions((happening) => {
    if (happening.type !== "request") return;
    const { permission = "ask", executionMode } = input;
    const mayOnlyLook = executionMode === "plan";
    const rights = { permission, mayOnlyLook, isEverywhere: false, folders: [cwd] };
    const { id, deed } = happening.request;
    const { verdict } = decide({ ...rights, isTold: () => false }, deed!);
    wasAsked = verdict === "asks";
    questions.answer(id, { decision: verdict === "free" ? "accept" : "decline" });
  });
  const work: EngineWork = {
    input: {
      turnId: "turn",
      permission: "ask",
      prompt: "Hi",
      mcpServers: { notes: {}, my_mail: {} },
      ...input,
    } as unknown as RuntimeTurnInput,
    options: { getCapabilities: () => ({ imageGeneration: true }) } as EngineRuntimeOptions,
    session,
    scope: new ToolScope(session, input.permission ?? "ask"),
    calls: new ToolCalls({
      place,
      tell,
      holderOf: helpers.holderOf,
      wasStopped: helpers.wasStopped,
      startedBy: helpers.startedBy,
    }),
    helpers,
    questions,
    hooks: { firstStep: 0 },
    records: undefined,
    isOpen: true,
    isActive: !isStopped,
    isInBackground: false,
    tell,
    addReply: tell,
  };
  const conversationId = byHelper ? "helper" : "root";
  const event: HookEvent = { event: "PreToolUse", conversationId, arguments: args };
  const { signal } = new AbortController();
  const decision = await decideToolCall(work, { event, callId: "call", tool, signal });
  return wasAsked ? "asked" : decision;
}

const read = { AbsolutePath: join(cwd, "a.txt") };
const write = { TargetFile: join(cwd, "b.txt") };
const google = "mcp_zundra_tools_google_workspace";
const [mail, look] = [{ action: "gmail_draft" }, { action: "drive_search" }];
const [run, wipe] = [{ CommandLine: "npm test" }, { CommandLine: "rm -rf build" }];

test.each<[string, string, object, Turn, string]>([
  ["reading in the chat's folder is free", "read_file", read, {}, "auto_approve"],
  ["who asks for everything is asked before a file is written", "write_file", write, {}, "asked"],
  ["who lets edit isn't asked", "write_file", write, { permission: "edit" }, "auto_approve"],
  ["but a command is no edit", "run_command", run, { permission: "edit" }, "asked"],
  ["nor is a helper's", "run_command", run, { permission: "edit", byHelper: true }, "asked"],
  ["what lands in an account is no edit", google, mail, { permission: "edit" }, "asked"],
  ["no rule covers it", google, mail, { permission: "edit", allow: ["mcp(*)"] }, "asked"],
  ["looking there is free", google, look, { permission: "edit" }, "auto_approve"],
  ["and so is all with full access", google, mail, { permission: "full" }, "auto_approve"],
  ["what can't be undone, too", "run_command", wipe, { permission: "full" }, "auto_approve"],
  ["which no rule allows otherwise", "run_command", wipe, { allow: ["command(*)"] }, "asked"],
  ["a server's tool is no file", "mcp__notes__read", read, { permission: "edit" }, "asked"],
  [
    "a call can't pass for another one",
    "run_command",
    { ...run, ServerName: "zundra_tools", ToolName: "list_peer_sessions" },
    { allow: ["mcp(*)"] },
    "asked",
  ],
  [
    "nor a server's tool for another server's",
    "mcp_my_mail_send",
    { ServerName: "my" },
    { permission: "full", deny: ["mcp(my_mail/send)"] },
    "deny",
  ],
  [
    "nor hide what it does behind what it doesn't",
    google,
    { ...mail, Arguments: look },
    { permission: "edit" },
    "asked",
  ],
  [
    "each path of a call counts",
    "read_file",
    { AbsolutePath: "/etc/hosts", TargetFile: "a.txt" },
    { permission: "edit" },
    "deny",
  ],
  [
    "a plan reads by no tool that is only called so",
    "mcp__mail__post_thread_message",
    {},
    { executionMode: "plan" },
    "deny",
  ],
  ["a rule allows", "run_command", run, { allow: ["command(npm)"] }, "auto_approve"],
  [
    "a rule to ask counts more",
    "run_command",
    run,
    { allow: ["command(npm)"], ask: ["command(npm)"] },
    "asked",
  ],
  [
    "a rule to deny counts most",
    "run_command",
    run,
    { permission: "full", allow: ["command(*)"], deny: ["command(npm)"] },
    "deny",
  ],
  [
    "a stopped turn allows nothing",
    "run_command",
    run,
    { allow: ["command(*)"], isStopped: true },
    "deny",
  ],
  [
    "a plan changes nothing",
    "write_file",
    write,
    { permission: "full", executionMode: "plan" },
    "deny",
  ],
  ["a plan may look", "read_file", read, { executionMode: "plan" }, "auto_approve"],
  [
    "other folders are none of its business",
    "read_file",
    { AbsolutePath: "/etc/hosts" },
    { permission: "edit" },
    "deny",
  ],
  ["a copied skill may be read", "read_file", { AbsolutePath: skill }, {}, "auto_approve"],
  [
    "what the agent made for the user, too",
    "read_file",
    { AbsolutePath: join(results, "report.md") },
    {},
    "auto_approve",
  ],
  [
    "making it asks as any change does",
    "write_file",
    { TargetFile: join(results, "report.md") },
    {},
    "asked",
  ],
  [
    "what the engine keeps beside it is the engine's",
    "write_file",
    { TargetFile: join(results, ".system_generated/logs/transcript.jsonl") },
    { permission: "edit" },
    "deny",
  ],
  [
    "and other conversations are nobody's",
    "read_file",
    { AbsolutePath: join(results, "../other/report.md") },
    { permission: "edit" },
    "deny",
  ],
  [
    "the engine's own skills may not",
    "read_file",
    { AbsolutePath: builtIn },
    { permission: "full" },
    "deny",
  ],
  ["swarms are never started", "swarm", {}, { permission: "full" }, "deny"],
  [
    "what lasts is scheduled by the program",
    "schedule",
    { CronExpression: "* * * * *" },
    { permission: "full" },
    "deny",
  ],
  ["a side question uses no tools", "read_file", read, { toolsDisabled: true }, "deny"],
])("%s", async (_name, tool, args, turn, expected) => {
  const decision = await decisionOn(tool, args, turn);
  expect(decision === "asked" ? decision : decision.decision).toBe(expected);
});

test("the engine gets whole paths, and those of its own files without their quotes", async () => {
  const relative = await decisionOn("write_file", { TargetFile: "b.txt" }, { permission: "edit" });
  expect(relative).toMatchObject({ overwrite: { TargetFile: join(cwd, "b.txt") } });
  for (const Path of [skill, output]) {
    const quoted = await decisionOn("read_file", { Path: `'${Path}'` }, {});
    expect(quoted).toMatchObject({ decision: "auto_approve", overwrite: { Path } });
  }
});
