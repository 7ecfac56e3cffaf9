import {
  mkdtempSync,
  readdirSync,
  readFileSync,
  realpathSync,
  rmSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { basename, join } from "node:path";
import { bridgeDesktopTurnStart } from "@zundra/protocol/bridge";
import type { TurnItem } from "@zundra/protocol/records/turn";
import { sha256 } from "@zundra/system/sha256";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { ManualClock } from "../../../tests/doubles/manual-clock.ts";
import { ScriptedRuntime, type ScriptedTurn } from "../../../tests/doubles/scripted-runtime.ts";
import { testWorkbench } from "../../../tests/doubles/test-workbench.ts";
import { DesktopLocalTurns } from "./local-turns.ts";

const origin = "https://api.zundra.test";
const blobHostSuffix = ".blobs.zundra.test";

let home: string;
let folder: string;
let agent: ScriptedRuntime;
let clock: ManualClock;
let turns: DesktopLocalTurns;

beforeEach(() => {
  home = realpathSync(mkdtempSync(join(tmpdir(), "local-turns-")));
  folder = realpathSync(mkdtempSync(join(tmpdir(), "local-turns-folder-")));
  agent = new ScriptedRuntime();
  clock = new ManualClock("2027-03-01T08:30:00Z");
  turns = open();
});
afterEach(async () => {
  await turns.close();
  rmSync(home, { recursive: true });
  rmSync(folder, { recursive: true });
});

const open = (more: Partial<ConstructorParameters<typeof DesktopLocalTurns>[0]> = {}) =>
  new DesktopLocalTurns({
    home,
    uid: "ada",
    origin,
    blobHostSuffix,
    authorize: () => true,
    createRuntime: ({ root, paying, authorize, cloud }) =>
      testWorkbench(
        agent,
        {
          paying,
          account: { authorize },
          cloud: { ...cloud, permissionRules: () => ({}) as never },
        },
        root,
      ).workbench,
    peers: { call: async () => ({}), takeMail: async () => "From another chat" },
    localFiles: () => [],
    told: () => {},
    clock,
    onProblem: console.error,
    ...more,
  });

const start = (fields: object = {}) =>
  bridgeDesktopTurnStart.parse({
    type: "bridge.turn.start",
    requestId: "r",
    leaseId: "l",
    chatId: "c1",
    turnId: "t1",
    deadlineMs: 1,
    workspaceId: "ws",
    billingSource: "google-api",
    selection: { agent: "zundra", model: "gemini-4-hydrogen", effort: "high", permission: "edit" },
    proxy: { url: `${origin}/internal/desktop/turn`, token: "zdt1.secret" },
    prompt: "Look",
    ...fields,
  });

function run(fields: object = {}) {
  const items: TurnItem[] = [];
  const control = vi.fn<(steer?: (text: string) => Promise<unknown>) => void>();
  const stopped = new AbortController();
  const callbacks = { control, item: (item: TurnItem) => void items.push(item) };
  const result = turns.run(start(fields), folder, callbacks, stopped.signal);
  return { items, control, stop: () => stopped.abort(), result };
}

const item = (id: string, type: string, text: string) => ({ id, type, text });

test("a chat's agent hears what was said elsewhere once, and each state of its own items goes up once", async () => {
  const history = [item("a", "userMessage", "Hello"), item("b", "commandExecution", "ls")];
  agent.play = (turn) => {
    turn.item({ id: "c", type: "commandExecution", status: "completed" });
    turn.item({ id: "c", type: "commandExecution", status: "completed" });
    turn.item({ id: "d", type: "agentMessage", content: [{ type: "text", text: "So it is." }] });
  };
  const first = run({ history });
  expect(await first.result).toEqual({ text: "So it is." });
  expect(first.items).toMatchObject([{ id: "c" }, { id: "d", text: "So it is." }]);
  expect(agent.inputs[0]).toMatchObject({
    prompt: "Look",
    context: expect.stringContaining("Hello"),
  });

  // Another program goes on with the same home.
  await turns.close();
  turns = open();
  const more = [
    ...history,
    item("d", "agentMessage", "So it is."),
    item("e", "peerMessage", "And?"),
  ];
  await run({ turnId: "t2", history: more }).result;
  expect(agent.inputs[1]!.context).toContain("And?");
  expect(agent.inputs[1]!.context).not.toMatch(/Hello|So it is/);
  expect(await turns.snapshot("c1", "t1")).toMatchObject({ id: "t1", status: "completed" });
  // It ran elsewhere.
  expect(await turns.snapshot("c1", "t0")).toBeUndefined();
  expect(await turns.snapshot("c2", "t1")).toBeUndefined();
});

test("a chat has one turn at a time, which takes messages, answers and a stop", async () => {
  const begun: ScriptedTurn[] = [];
  agent.play = (turn) => {
    begun.push(turn);
    return new Promise(() => {});
  };
  const first = run();
  await expect(run({ turnId: "t2" }).result).rejects.toThrow("desktop_turn_busy");
  await expect.poll(() => begun).toHaveLength(1);
  const answered = begun[0]!.ask("item/fileChange/requestApproval");
  await expect.poll(() => first.items).toMatchObject([{ type: "desktopRequest" }]);
  const { id } = first.items[0]!.request as { id: string };
  await expect(turns.control("c1", "t0", "answer", { id })).rejects.toThrow("scope");
  const more = { operation: "add", path: home };
  await expect(turns.control("c1", "t1", "directories", more)).rejects.toThrow("unavailable");
  await turns.control("c1", "t1", "answer", { id, answer: { decision: "accept" } });
  expect(await answered).toEqual({ decision: "accept" });
  await first.control.mock.calls[0]![0]!("There");
  expect(begun[0]!.steered).toEqual(["There"]);
  begun[0]!.item({ type: "commandExecution", status: "completed" });
  turns.notice("c1", "t1");
  begun[0]!.item({ type: "commandExecution", status: "completed" });
  await expect.poll(() => begun[0]!.steered).toEqual(["There", "From another chat"]);

  first.stop();
  // Whoever stops one may want the next at once.
  agent.play = (turn) => void turn.say("Here.");
  const next = run({ turnId: "t2" });
  await expect(first.result).rejects.toThrow("desktop_turn_interrupted");
  expect(await next.result).toEqual({ text: "Here." });
});

test("with the Google account the turns end that it pays for, and no others", async () => {
  const close = vi.fn<() => Promise<void>>().mockResolvedValue();
  const inference = { bind: () => {}, fetch, close, diagnostics: {} };
  await turns.close();
  turns = open({ createInference: () => inference as never });
  agent.play = () => new Promise(() => {});
  const other = run();
  await expect.poll(() => agent.inputs).toHaveLength(1);
  await turns.stopSubscription();
  expect(turns.busy).toBe(true);
  other.stop();
  await expect(other.result).rejects.toThrow("desktop_turn_interrupted");

  const codex = { agent: "codex", model: "gemini-4-hydrogen", effort: "high", permission: "edit" };
  const paid = run({ turnId: "t2", billingSource: "google-subscription", selection: codex });
  const ended = paid.result.catch((error: Error) => error.message);
  await expect.poll(() => agent.inputs).toHaveLength(2);
  await turns.stopSubscription();
  expect(await ended).toBe("desktop_turn_interrupted");
  expect(close).toHaveBeenCalledOnce();
});

const blob = (path: string) =>
  `https://${"0".repeat(32)}${blobHostSuffix}/zundra-workspaces/tenants/ada/workspaces/${path}`;
const file = { name: "a.txt", size: 1, sha256: "", mimeType: "text/plain" };

test.each([
  ["invalid_desktop_turn_grant", { proxy: { url: `${origin}/elsewhere`, token: "zdt1." } }],
  ["subscription_device_offline", { billingSource: "google-subscription" }],
  ["attachment_scope", { attachments: [{ ...file, url: blob("other/attachments/a/content") }] }],
  [
    "attachment_too_large",
    { attachments: [{ ...file, size: 25_165_825, url: blob("ws/attachments/a/content") }] },
  ],
])("%s keeps the agent from beginning", async (code, fields) => {
  await expect(run(fields).result).rejects.toThrow(code);
  expect(agent.inputs).toEqual([]);
});

test("a list of turns that nobody here knows is left as it is", async () => {
  await run().result;
  await turns.close();
  const path = join(home, "cloud-local-runtime", sha256("ada"), sha256("c1"), "cloud-binding.json");
  expect(JSON.parse(readFileSync(path, "utf8"))).toMatchObject({
    chatId: "d0f631ca-1ddb-a8db-3bcf-cb9e057cdc98",
  });
  writeFileSync(path, '{"version":2}');
  turns = open();
  await expect(run().result).rejects.toThrow("unknown_desktop_binding");
  expect(readFileSync(path, "utf8")).toBe('{"version":2}');
});

test("what the cloud changes in a folder is one change a file, and goes back without the user's own", async () => {
  const [a, b, own] = ["a.txt", "b.txt", "own.txt"].map((name) => join(folder, name)) as [
    string,
    string,
    string,
  ];
  const where = { chatId: "c1", turnId: "t1", root: folder };
  const write = async (path: string, text: string) => {
    const changed = await turns.fileChange({ ...where, path });
    writeFileSync(join(folder, path), text);
    await changed();
  };
  const files = async () => (await turns.snapshot("c1", "t1"))?.checkpoint?.files;
  writeFileSync(a, "one");
  await write("a.txt", "two");
  await write("a.txt", "three");
  expect(await files()).toMatchObject([
    { kind: "update", beforeHash: sha256("one"), afterHash: sha256("three") },
  ]);
  await write("a.txt", "one");
  expect(await files()).toEqual([]);
  await write("a.txt", "two");
  await expect(turns.fileChange({ ...where, path: "../x" })).rejects.toThrow("scope");

  const ran = await turns.command(where);
  writeFileSync(b, "made");
  await ran();
  writeFileSync(own, "mine");
  expect(await files()).toMatchObject([{ kind: "update" }, { kind: "add", relativePath: "b.txt" }]);
  const plan = { chatId: "c1", turnId: "t2", totalFiles: 2 };
  const order = { revertedTurnIds: ["t1"], mode: "check" };
  expect(await turns.control("c1", "t2", "rollback", order)).toMatchObject(plan);
  await turns.control("c1", "t1", "rollback", {});
  // A command may have made it, or somebody else meanwhile.
  expect(readdirSync(folder)).toEqual(["a.txt", "b.txt", "own.txt"]);
  await turns.control("c1", "t1", "rollback", { mode: "force" });
  expect(readdirSync(folder)).toEqual(["a.txt", "own.txt"]);
  expect(readFileSync(a, "utf8")).toBe("one");
  expect(await turns.control("c9", "t1", "rollback", {})).toMatchObject({ totalFiles: 0 });
});

test("turns that are gone from the chat are gone here, and the next one hears all anew", async () => {
  const history = [{ id: "a", type: "userMessage", text: "Hello" }];
  await run({ history }).result;
  await run({ turnId: "t2", history }).result;
  await turns.control("c1", "t2", "checkpoint", {
    operation: "truncate",
    truncatedTurnIds: ["t2"],
  });
  expect(await turns.snapshot("c1", "t2")).toBeUndefined();
  expect(await turns.snapshot("c1", "t1")).toBeDefined();
  await run({ turnId: "t3", history }).result;
  expect(agent.inputs.at(-1)!.context).toContain("Hello");
});

const base64 = (text: string) => Buffer.from(text).toString("base64");
const extension = (id: string, kind: string, name: string, path: string, text: string) => ({
  id,
  kind,
  name,
  enabled: true,
  files: [{ path, data: base64(text) }],
});

test("an agent has the skills and rules of the account, as they are at each turn", async () => {
  const text = "---\nname: tidy\nhooks: { Stop: [] }\n---\n# Tidy";
  const skill = extension(`skill-${"a".repeat(32)}`, "skill", "Tidy up", "SKILL.md", text);
  const rule = extension("rule-short", "rule", "Short", "rule.md", "Be short.");
  const told: (string | undefined)[] = [];
  agent.play = ({ input }) => {
    told.push(input.host?.tools.instructions);
    // What would run by itself never comes along.
    for (const { path } of input.skills) {
      expect(readFileSync(join(path, "SKILL.md"), "utf8")).toBe('---\nname: "tidy"\n---\n# Tidy');
    }
  };
  await run({ extensions: [skill, rule] }).result;
  await run({ turnId: "t2", extensions: [skill] }).result;
  await run({ turnId: "t3" }).result;
  const names = agent.inputs.map(({ skills }) => skills.map(({ path }) => basename(path)));
  expect(names).toEqual([["Tidy-up"], ["Tidy-up"], []]);
  expect(told.map((rules) => rules?.includes("Be short."))).toEqual([true, false, false]);
  // A session that goes on may not look at its instructions again.
  expect(agent.inputs.map(({ context }) => context?.includes("None."))).toEqual([
    undefined,
    true,
    undefined,
  ]);
});

test("a chat that is gone from the cloud leaves nothing here, though an agent was at work in it", async () => {
  await run({ chatId: "c2" }).result;
  await run().result;
  agent.play = () => new Promise(() => {});
  const last = run({ turnId: "t2" });
  await expect.poll(() => agent.inputs).toHaveLength(3);
  const ended = last.result.catch((error: Error) => error.message);
  await Promise.all([turns.forget("c1"), turns.forget("unknown")]);
  expect(await ended).toBe("desktop_turn_interrupted");
  const copies = readdirSync(join(home, "cloud-local-runtime", sha256("ada")));
  expect(copies).toEqual([sha256("c2")]);
  expect(await turns.snapshot("c1", "t1")).toBeUndefined();
});

test("a chat that nobody uses is put away, and is there again when it is wanted", async () => {
  await run().result;
  expect(turns.busy).toBe(false);
  await clock.pass(3 * 60_000);
  expect(await run({ turnId: "t2" }).result).toEqual({ text: "Hello!" });
  expect(await turns.snapshot("c1", "t1")).toBeDefined();
});
