import { once } from "node:events";
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  writeFileSync,
} from "node:fs";
import { createServer } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { codexDaemonSocketPath } from "@zundra/gateway/codex-daemon";
import { SessionLease } from "@zundra/gateway/session-lease";
import { isRecord } from "@zundra/protocol/values";
import { beforeAll, expect, onTestFinished, test, vi } from "vitest";
import { WebSocket } from "ws";
import { CodexDaemon } from "../../main/outside-apps/codex-daemon.ts";
import { DaemonKeeper } from "../../main/outside-apps/daemon-keeper.ts";
import { Guardian } from "../../main/outside-apps/guardian.ts";
import { codexModelCatalog } from "../../main/workbench/codex/config.ts";
import { startResponsesDouble } from "../doubles/responses-api.ts";
import { realAgent } from "../real-agents.ts";

beforeAll(async () => {
  await realAgent("codex");
}, 300_000);

/** What the Codex app does with its server. */
async function openClient(socket: string) {
  const line = new WebSocket(`ws+unix://${socket}:/rpc`);
  const messages: Record<string, unknown>[] = [];
  line.on("message", (data: Buffer) => {
    messages.push(JSON.parse(data.toString()) as Record<string, unknown>);
  });
  await once(line, "open");
  const find = (isMeant: (message: Record<string, unknown>) => boolean) =>
    vi.waitFor(
      () => {
        const found = messages.find(isMeant);
        if (!found) throw new Error(`Nothing came but ${JSON.stringify(messages).slice(0, 2000)}`);
        return found;
      },
      { timeout: 20_000, interval: 20 },
    );
  let last = 0;
  const ask = async (method: string, params: object) => {
    const id = (last += 1);
    line.send(JSON.stringify({ id, method, params }));
    const { result, error } = await find((message) => message.id === id);
    if (error) throw new Error(JSON.stringify(error));
    return result as Record<string, unknown>;
  };
  await ask("initialize", { clientInfo: { name: "app", version: "1" } });
  const answer = async () => {
    const { thread } = (await ask("thread/start", {})) as { thread: { id: string } };
    const input = [{ type: "text", text: "Who are you?" }];
    await ask("turn/start", { threadId: thread.id, input });
    const { params } = await find(
      ({ method, params }) =>
        method === "item/completed" &&
        isRecord(params) &&
        params.threadId === thread.id &&
        isRecord(params.item) &&
        params.item.type === "agentMessage",
    );
    return (params as { item: { text: string } }).item.text;
  };
  return { line, ask, answer };
}

/** There is one for each guardian that serves. */
const catalogsIn = (folder: string) =>
  readdirSync(folder).filter((name) => name.startsWith("native-catalog-")).length;

/** A user of the Codex app whose settings lead it to the gateway as well as to its maker. */
async function openHome() {
  const home = mkdtempSync(join(tmpdir(), "zundra-daemon-"));
  const [gemini, maker] = await Promise.all([startResponsesDouble(), startResponsesDouble()]);
  onTestFinished(async () => {
    vi.unstubAllEnvs();
    await Promise.all([gemini.close(), maker.close()]);
    await vi.waitFor(() => rmSync(home, { recursive: true, force: true }), { timeout: 10_000 });
  });
  gemini.script("Who are you?", [{ text: "Gemini" }]);
  maker.script("Who are you?", [{ text: "GPT" }]);
  vi.stubEnv("CODEX_HOME", home);
  writeFileSync(join(home, "auth.json"), '{"OPENAI_API_KEY":"key"}');
  writeFileSync(
    join(home, "config.toml"),
    `openai_base_url = "${maker.url}/v1"\n[model_providers.zundra]\nname = "Zundra"\n` +
      `base_url = "${gemini.url}/v1"\nexperimental_bearer_token = "secret"\n`,
  );
  const template = readFileSync("resources/codex-model-template.json", "utf8");
  const catalogPath = join(home, "zundra-models.json");
  writeFileSync(catalogPath, JSON.stringify(codexModelCatalog(JSON.parse(template))));
  const program = join(home, "program");
  mkdirSync(program);
  const { executable } = await realAgent("codex");
  return { home, program, journal: join(program, "session.json"), catalogPath, executable };
}

test("the Codex app works on Gemini until it is given back, and keeps the engines that it has", async () => {
  const { home, program, journal, catalogPath, executable } = await openHome();
  const lease = new SessionLease(journal);
  const keeper = new DaemonKeeper(lease);
  const socket = join(home, "daemon.sock");
  const hostInfo = join(home, "Info.plist");
  const request = { socket, codexBin: executable, catalogPath, hostInfo };
  await keeper.start(request);
  await keeper.start(request);
  const other = new DaemonKeeper(new SessionLease(join(home, "other.json")));
  await expect(other.start(request)).rejects.toThrow("already in use");

  const client = await openClient(socket);
  expect(await client.answer()).toBe("Gemini");
  writeFileSync(hostInfo, "a newer version");
  const later = await openClient(socket);
  expect(await later.answer()).toBe("GPT");
  await keeper.disable();
  expect(existsSync(journal)).toBe(false);
  expect(await client.answer()).toBe("Gemini");
  for (const { line } of [client, later]) line.close();
  await vi.waitFor(() => expect(existsSync(socket)).toBe(false), { timeout: 10_000 });
  await vi.waitFor(() => expect(readdirSync(program)).toEqual([]));
});

test("the guardian serves the Codex app, and ends once it is of no use", async () => {
  const { home, program, journal, executable } = await openHome();
  const variables = new Map<string, string | null>();
  const lease = new SessionLease(journal, process.pid, {
    get: (name) => variables.get(name) ?? null,
    set: (name, value) => void variables.set(name, value),
  });
  const guardian = new Guardian(journal);
  const daemon = new CodexDaemon({ guardian, lease, findCodexBinary: () => executable });
  const socket = codexDaemonSocketPath(home);
  await expect(daemon.enable()).rejects.toThrow("temporarily unavailable");
  await daemon.disable();
  await guardian.start();
  writeFileSync(socket, "another's");
  await expect(daemon.enable()).rejects.toThrow("already in use");
  await daemon.disable();
  rmSync(socket);
  // What a killed guardian leaves.
  const killed = createServer().listen(`${socket}.1`);
  await once(killed, "listening");
  renameSync(`${socket}.1`, socket);
  await lease.ownSocket(socket);
  killed.close();

  await daemon.enable();
  expect([...variables.values()]).toEqual(["1"]);
  const client = await openClient(socket);
  expect(await client.answer()).toBe("Gemini");
  await daemon.disable();
  guardian.disarm();
  expect([...variables.values()]).toEqual([null]);

  // Connected again while the app is still open.
  const next = new Guardian(journal);
  const again = new CodexDaemon({ guardian: next, lease, findCodexBinary: () => executable });
  await next.start();
  await again.enable();
  const later = await openClient(socket);
  expect([await client.answer(), await later.answer()]).toEqual(["Gemini", "Gemini"]);
  client.line.close();
  await vi.waitFor(() => expect(catalogsIn(program)).toBe(1), { timeout: 10_000 });
  expect(existsSync(socket)).toBe(true);
  await again.disable();
  next.disarm();
  later.line.close();
  await vi.waitFor(() => expect(existsSync(socket)).toBe(false), { timeout: 10_000 });
});
