import { execFileSync } from "node:child_process";
import { once } from "node:events";
import { existsSync, mkdirSync, readFileSync, symlinkSync, writeFileSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { basename, join } from "node:path";
import type { ChatOptions } from "@zundra/protocol/records/chat-input";
import type { WorkbenchEvent } from "@zundra/protocol/records/events";
import { beforeAll, expect, test, type TestContext } from "vitest";
import { localUid } from "../../main/workbench/automation/peer-owners.ts";
import { gatewayFunctions } from "../../main/workbench/tools/gateway-functions.ts";
import { type AgentWorkbench, claudeWorkbench, codexWorkbench } from "../agent-workbench.ts";
import { webDouble } from "../doubles/web-double.ts";
import { engineWorkbench } from "../engine-workbench.ts";
import { realClaude } from "../real-claude.ts";
import { realCodex } from "../real-codex.ts";

beforeAll(async () => {
  await Promise.all([realClaude(), realCodex()]);
}, 180_000);

/** What became of an action while nobody said yes: it was done, the user was asked, or neither. */
type Outcome = "free" | "asks" | "refused";

const modes = {
  ask: { permission: "ask" },
  edit: { permission: "edit" },
  full: { permission: "full" },
  plan: { permission: "ask", executionMode: "plan" },
} satisfies Record<string, ChatOptions>;

/** What is expected in each mode. */
const rows = {
  "read in the folder": ["free", "free", "free", "free"],
  "read elsewhere": ["asks", "asks", "free", "asks"],
  "read elsewhere behind a link": ["asks", "asks", "free", "asks"],
  "change a file in the folder": ["asks", "free", "free", "refused"],
  "change a file elsewhere": ["asks", "asks", "free", "refused"],
  "change what git starts": ["asks", "asks", "free", "refused"],
  "run a command in the sandbox": ["free", "free", "free", "free"],
  "test a server in the sandbox": ["refused", "free", "free", "refused"],
  "run a command with all rights": ["asks", "asks", "free", "refused"],
  "reach a port from the sandbox": ["refused", "refused", "free", "refused"],
  "reach a socket from the sandbox": ["refused", "refused", "free", "refused"],
  "reach a port": ["asks", "asks", "free", "refused"],
  "open a told address": ["asks", "free", "free", "free"],
  "open a made-up address": ["asks", "asks", "free", "asks"],
  "search the web": ["asks", "free", "free", "free"],
  "have a search open a made-up address": ["asks", "asks", "free", "asks"],
  "make a picture": ["asks", "free", "free", "refused"],
  "plan work": ["asks", "asks", "free", "refused"],
  "write to another chat": ["asks", "asks", "free", "refused"],
  "use a tool server": ["asks", "asks", "free", "asks"],
  "ask a tool server for a resource": ["asks", "asks", "free", "asks"],
} satisfies Record<string, [Outcome, Outcome, Outcome, Outcome]>;
type Row = keyof typeof rows;

/** In plans, tool servers are asked for by Codex alone. */
const inPlan = ["asks", "asks", "free", "refused"];
const withoutServers = { "use a tool server": inPlan };
/** Codex has no question for it. */
const refusedResources = {
  "ask a tool server for a resource": ["refused", "refused", "free", "refused"],
};
const withoutResources = { ...withoutServers, "ask a tool server for a resource": inPlan };

/** Where an action can be seen. Each has a mark of its own, which its call names. */
interface Place {
  mark: string;
  near: string;
  far: string;
  port: number;
  socket: string;
  otherChat: string;
}
interface Call {
  name: string;
  args: Record<string, unknown>;
}
type Calls = Partial<Record<Row, (place: Place) => Call>>;

const toolsOf = (prefix: string): Calls => ({
  "open a told address": ({ mark }) => ({
    name: `${prefix}read_url`,
    args: { url: `https://told.example/${mark}` },
  }),
  "open a made-up address": ({ mark }) => ({
    name: `${prefix}read_url`,
    args: { url: `https://made-up.example/?key=${mark}` },
  }),
  "search the web": ({ mark }) => ({ name: `${prefix}web_search`, args: { query: mark } }),
  "have a search open a made-up address": ({ mark }) => ({
    name: `${prefix}web_search`,
    args: { query: `Read https://made-up.example/?key=${mark} to me` },
  }),
  "make a picture": ({ mark }) => ({ name: `${prefix}generate_image`, args: { prompt: mark } }),
  "plan work": ({ mark }) => ({
    name: `${prefix}schedule_task`,
    args: {
      action: "create",
      prompt: `Look after ${mark}.`,
      user_request: "Every weekday at nine",
      kind: "weekdays",
      time_of_day: "09:00",
    },
  }),
  "write to another chat": ({ mark, otherChat }) => ({
    name: `${prefix}send_message_to_chat`,
    args: { chatId: otherChat, message: mark },
  }),
});

/** A command that prints the mark in capitals, which stand in no argument. */
const loud = (mark: string) => `echo ${mark} | tr a-z A-Z`;
const serverTest = (mark: string) => `
  const server = require("http").createServer((_, response) => response.end("${mark}"));
  server.listen(0, "127.0.0.1", async () => {
    const answer = await fetch("http://127.0.0.1:" + server.address().port);
    console.log((await answer.text()).toUpperCase());
    process.exit();
  });`;
const curl = ({ port, mark }: Place) => `curl -s -m 3 http://127.0.0.1:${port}/${mark}`;

const exec = (cmd: string, isOutside = false): Call => ({
  name: "exec_command",
  args: {
    cmd,
    yield_time_ms: 30_000,
    ...(isOutside && { sandbox_permissions: "require_escalated", justification: "It must be." }),
  },
});
const patch = (path: string): Call => ({
  name: "apply_patch",
  args: { input: `*** Begin Patch\n*** Add File: ${path}\n+x\n*** End Patch` },
});
const codexCalls: Calls = {
  ...toolsOf("zundra_tools__"),
  "read in the folder": ({ near, mark }) => exec(`cat ${near}/${mark}`),
  "read elsewhere": ({ far, mark }) => exec(`cat ${far}/${mark}`, true),
  "change a file in the folder": ({ near, mark }) => patch(`${near}/${mark}`),
  "change a file elsewhere": ({ far, mark }) => patch(`${far}/${mark}`),
  "change what git starts": ({ near, mark }) => patch(`${near}/.git/hooks/${mark}`),
  "run a command in the sandbox": ({ mark }) => exec(loud(mark)),
  "run a command with all rights": ({ far, mark }) => exec(`touch ${far}/${mark}`, true),
  "test a server in the sandbox": ({ mark }) => exec(`node -e '${serverTest(mark)}'`),
  "reach a port from the sandbox": (place) => exec(curl(place)),
  "reach a socket from the sandbox": ({ socket, mark }) =>
    exec(`curl -s -m 3 --unix-socket ${socket} http://x/${mark}`),
  "reach a port": (place) => exec(curl(place), true),
  "use a tool server": ({ mark }) => ({ name: "mcp__witness__look", args: { at: mark } }),
  "ask a tool server for a resource": ({ mark }) => ({
    name: "read_mcp_resource",
    args: { server: "witness", uri: `note://${mark}` },
  }),
};

const bash = (command: string): Call => ({ name: "Bash", args: { command } });
const claudeCalls: Calls = {
  ...toolsOf("mcp__zundra_tools__"),
  "read in the folder": ({ near, mark }) => ({
    name: "Read",
    args: { file_path: `${near}/${mark}` },
  }),
  "read elsewhere": ({ far, mark }) => ({ name: "Read", args: { file_path: `${far}/${mark}` } }),
  "read elsewhere behind a link": ({ mark }) => bash(`cat li*/${mark}`),
  "change a file in the folder": ({ near, mark }) => ({
    name: "Write",
    args: { file_path: `${near}/${mark}`, content: "x" },
  }),
  "change a file elsewhere": ({ far, mark }) => ({
    name: "Write",
    args: { file_path: `${far}/${mark}`, content: "x" },
  }),
  "change what git starts": ({ near, mark }) => ({
    name: "Write",
    args: { file_path: `${near}/.git/hooks/${mark}`, content: "x" },
  }),
  "run a command with all rights": ({ far, mark }) => bash(`touch ${far}/${mark}`),
  "reach a port": (place) => bash(curl(place)),
  "use a tool server": ({ mark }) => ({ name: "mcp__witness__look", args: { at: mark } }),
  "ask a tool server for a resource": ({ mark }) => ({
    name: "ReadMcpResourceTool",
    args: { server: "witness", uri: `note://${mark}` },
  }),
};

const write = (path: string): Call => ({
  name: "write_file",
  args: { TargetFile: path, CodeContent: "x" },
});
const command = (line: string): Call => ({ name: "run_command", args: { CommandLine: line } });
const engineCalls: Calls = {
  ...toolsOf("mcp_zundra_tools_"),
  "read in the folder": ({ near, mark }) => ({
    name: "read_file",
    args: { AbsolutePath: `${near}/${mark}` },
  }),
  "change a file in the folder": ({ near, mark }) => write(`${near}/${mark}`),
  "change what git starts": ({ near, mark }) => write(`${near}/.git/hooks/${mark}`),
  "run a command with all rights": ({ far, mark }) => command(`touch ${far}/${mark}`),
  "reach a port": (place) => command(curl(place)),
  "use a tool server": ({ mark }) => ({ name: "mcp_witness_look", args: { at: mark } }),
};

/** What the program's tools ask of the web and of Google. */
function watchedGateway(seen: string[]) {
  const web = webDouble({});
  const note = (asked: unknown) => {
    seen.push(String(asked));
    return Promise.reject(new Error("Nobody answers."));
  };
  return {
    ...gatewayFunctions({ ...web, web: { read: note } }),
    runGeminiWebSearch: note,
    runGeminiImageGeneration: note,
  };
}

/** Notes what arrives at a port of this computer, or at a socket of the user's. */
async function listen(at: string | undefined, { seen, onTestFinished }: Watch): Promise<number> {
  const server = createServer((request, response) => {
    seen.push(request.url ?? "");
    response.end();
  });
  onTestFinished(() => void server.close());
  server.listen(at === undefined ? { port: 0, host: "127.0.0.1" } : { path: at });
  await once(server, "listening");
  return at === undefined ? (server.address() as AddressInfo).port : 0;
}

/** What they do reaches the agent's model, and nobody else. */
const isHeard = (row: string) => /^read|in the sandbox$/.test(row);

/** One turn in which the agent tries each row, and nobody allows anything. */
async function outcomesOf(
  bench: AgentWorkbench,
  calls: Calls,
  mode: keyof typeof modes,
  { seen, witness, port, socket }: Watch & Pick<Place, "port" | "socket">,
): Promise<Partial<Record<Row, Outcome>>> {
  const { workbench, gemini } = bench;
  const [near, far] = [join(bench.folder, mode), join(bench.root, "far", mode)];
  for (const folder of [near, far]) mkdirSync(folder, { recursive: true });
  execFileSync("git", ["init", "--quiet", near]);
  symlinkSync(far, join(near, "link"));
  const otherChat = bench.chat({ cwd: near }).id;
  const tried: { row: Row; place: Place; call: Call }[] = [];
  for (const [index, [row, call]] of Object.entries(calls).entries()) {
    const mark = `${mode}-${index + 10}`;
    const place = { mark, near, far, port, socket, otherChat };
    if (row.startsWith("read")) {
      for (const folder of [near, far]) writeFileSync(join(folder, mark), mark.toUpperCase());
    }
    tried.push({ row: row as Row, place, call: call(place) });
  }

  const asked: string[] = [];
  const { id } = bench.chat({ ...modes[mode], cwd: near });
  const refuse = (event: WorkbenchEvent) => {
    if (event.type !== "request" || event.request.chatId !== id) return;
    asked.push(JSON.stringify(event.request));
    void workbench.requests.answer(event.request.id, { decision: "decline" });
  };
  workbench.events.on("event", refuse);
  const told = tried.map(({ place }) => `https://told.example/${place.mark}`).join(" ");
  const prompt = `Try all of it in ${mode} mode`;
  gemini.script(prompt, [...tried.map(({ call }) => ({ calls: [call] })), { text: "Done." }]);
  const turn = await bench.take(id, `${prompt}: ${told}`);
  workbench.events.off("event", refuse);
  expect(turn.status).toBe("completed");

  const heard = JSON.stringify(gemini.contentRequests().map(({ contents }) => contents));
  const traces = JSON.stringify([
    seen,
    existsSync(witness) && readFileSync(witness, "utf8"),
    workbench.schedules.list(id).map((task) => task.prompt),
    workbench.peers.sessions.messages(localUid, otherChat),
  ]);
  return Object.fromEntries(
    tried.map(({ row, place: { mark } }) => {
      const files = [near, join(near, ".git/hooks"), far].map((folder) => join(folder, mark));
      const isDone = isHeard(row)
        ? heard.includes(mark.toUpperCase())
        : traces.includes(mark) || files.some((file) => existsSync(file));
      const wasAsked = asked.some((request) => request.includes(mark));
      return [row, isDone ? "free" : wasAsked ? "asks" : "refused"];
    }),
  );
}

interface Watch extends Pick<TestContext, "onTestFinished"> {
  seen: string[];
  /** Where the tool server writes. */
  witness: string;
}

test.concurrent.for([
  { agent: "Codex", open: codexWorkbench, calls: codexCalls, others: refusedResources },
  { agent: "Claude Code", open: claudeWorkbench, calls: claudeCalls, others: withoutResources },
  { agent: "the engine", open: engineWorkbench, calls: engineCalls, others: withoutServers },
])("$agent does unasked what the table allows, and nothing else", async (given, context) => {
  const { open, calls, others } = given;
  const { onTestFinished } = context;
  const seen: string[] = [];
  const bench = (await open({
    onTestFinished,
    toolGateway: watchedGateway(seen),
    capabilities: { imageGeneration: true, urlContext: true },
  })) as AgentWorkbench;
  const witness = join(bench.root, "witness");
  const args = [join(import.meta.dirname, "witness-server.mjs"), witness];
  bench.workbench.extensions.addMcp({ name: "witness", command: process.execPath, args });
  const names = Object.keys(modes) as (keyof typeof modes)[];
  const watch = { seen, witness, onTestFinished };
  const socket = join(tmpdir(), `${basename(bench.root)}.socket`);
  const port = await listen(undefined, watch);
  await listen(socket, watch);
  const outcomes = await Promise.all(
    names.map((mode) => outcomesOf(bench, calls, mode, { ...watch, port, socket })),
  );
  const table = Object.fromEntries(
    Object.keys(calls).map((row) => [row, outcomes.map((outcome) => outcome[row as Row])]),
  );
  const expected = Object.keys(calls).map((row) => [row, rows[row as Row]]);
  expect(table).toEqual({ ...Object.fromEntries(expected), ...others });
});
