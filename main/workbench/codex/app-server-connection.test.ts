import { spawnSync } from "node:child_process";
import { once } from "node:events";
import { existsSync, mkdtempSync, rmSync, statSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, describe, expect, it } from "vitest";
import { codexDouble, installCodexDouble } from "../../../tests/doubles/codex.ts";
import { CodexRpc, type AnswerEngine, type AppServerMessage } from "./app-server-connection.ts";
import type { EngineCopy } from "./engine-bundle.ts";

let home: string;
let rpc: CodexRpc;
let heard: (AppServerMessage | string)[];

beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), "zundra-codex-"));
  rpc = new CodexRpc({ streams: 100 });
  heard = [];
  rpc.on("message", (message) => heard.push(message));
  rpc.on("stopped", () => heard.push("stopped"));
  rpc.on("cleanup-error", ({ message }) => heard.push(message));
});
afterEach(async () => {
  await rpc.stop();
  rmSync(home, { recursive: true });
});

const start = (bin = codexDouble, copy?: EngineCopy) =>
  rpc.start({ bin, codexHome: home, token: "", cwd: home, copy });
const print = (text: string, timeout?: number) => rpc.request("double/print", { text }, timeout);
const ownId = '{"id":"{id}","result":"{id}"}\n';

/** The first message of that method, whether it has come already or not. */
async function message(method: string): Promise<AppServerMessage> {
  for (;;) {
    const found = heard.find((entry) => typeof entry !== "string" && entry.method === method);
    if (found) return found as AppServerMessage;
    await once(rpc, "message");
  }
}

/** A dead process that nobody has buried yet doesn't count. */
function isAlive(pid: number): boolean {
  const state = spawnSync("ps", ["-o", "stat=", "-p", String(pid)]).stdout.toString();
  return /^[^Z]/.test(state);
}

async function leaveChild(options = {}): Promise<number> {
  void rpc.request("double/leave-child", options).catch(() => {});
  return (await message("double/child")).params!.pid as number;
}

it("answers requests, and numbers them on through every restart", async () => {
  await Promise.all([start(), start("/another/engine")]);
  expect(await print(ownId)).toBe("zu-ui-2");
  await rpc.stop();
  expect(rpc.running).toBe(false);
  await expect(print(ownId)).rejects.toThrow("The agent isn't running.");
  await start();
  expect(await print(ownId)).toBe("zu-ui-4");
  expect(heard).toEqual([]);
});

it("carries a turn, with the engine's question in its middle", async () => {
  await start();
  const { thread } = (await rpc.request("thread/start", { cwd: home })) as {
    thread: { id: string };
  };
  const input = [{ type: "text", text: "run make", text_elements: [] }];
  await rpc.request("turn/start", { threadId: thread.id, input });
  const question = await message("item/commandExecution/requestApproval");
  rpc.respond(question.id!, { decision: "accept" });
  expect(await message("turn/completed")).toMatchObject({
    params: { turn: { status: "completed", items: [{ exitCode: 0 }, { text: "It ran." }] } },
  });
});

it("takes an answer to the engine that asked, once, and to no later one", async () => {
  const answers: AnswerEngine[] = [];
  rpc.on("message", (_message, answer) => answer && answers.push(answer));
  const ask = async () => {
    await print(`{"id":0,"method":"ask"}\n${ownId}`);
    return answers.at(-1)!;
  };
  // The double says back what it is told.
  const told = async () => (await rpc.request("double/answers")) as unknown[];
  await start();
  const early = await ask();
  await rpc.stop();
  await start();
  const late = await ask();
  early({ result: "yes" });
  expect(await told()).toEqual([]);
  late({ refusal: "Not now." });
  late({ result: "yes" });
  rpc.respond(0, "yes");
  expect(await told()).toEqual([{ id: 0, error: { code: -32001, message: "Not now." } }]);
});

describe("what the engine prints", () => {
  beforeEach(() => start());

  it("is understood through noise, half lines and odd line ends", async () => {
    const answer = print('warning\n[1]\nnull\n{"id":{"toString":0}}\n{"id":"{id}",');
    await Promise.all([answer, print(`"result":"whole"}\n{"method":"a"}\r{"id":"{id}"}\r`)]);
    expect(await answer).toBe("whole");
    expect(heard).toEqual([{ method: "a" }]);
  });

  it("reaches the listeners whole when it comes in a flood", async () => {
    const many = 100_000;
    await print(`${'{"method":"item/agentMessage/delta"}\n'.repeat(many)}${ownId}`);
    expect(heard).toHaveLength(many);
  });

  it("counts as the engine's own request when it has a method, whatever its id", async () => {
    expect(await print(`{"id":"{id}","method":"ask"}\n${ownId}`)).toBe("zu-ui-2");
    expect(heard).toEqual([{ id: "zu-ui-2", method: "ask" }]);
  });

  it("is dropped when it answers too late or twice", async () => {
    await expect(print("", 1)).rejects.toThrow("The agent didn't respond in time.");
    expect(await print(`{"id":"zu-ui-2","result":0}\n${ownId}${ownId}`)).toBe("zu-ui-3");
    expect(await print(ownId)).toBe("zu-ui-4");
  });

  it("fails a request with the engine's words, or with ours", async () => {
    await expect(rpc.request("no/such")).rejects.toMatchObject({
      message: "unknown method no/such",
      rpcMethod: "no/such",
      rpcCode: -32600,
    });
    for (const error of ["{}", '{"message":{"toString":0,"valueOf":0}}']) {
      await expect(print(`{"id":"{id}","error":${error}}\n`)).rejects.toThrow(
        "Couldn’t complete this request",
      );
    }
  });
});

describe("an engine that ends by itself", () => {
  it("has stopped only when nothing is left of it, and can be started again", async () => {
    await start();
    const child = await leaveChild();
    await expect(rpc.request("double/exit")).rejects.toThrow("The agent stopped unexpectedly.");
    expect(rpc.running).toBe(false);
    await once(rpc, "stopped");
    expect(isAlive(child)).toBe(false);
    await start();
    expect(await print(ownId)).toBe("zu-ui-5");
  });

  it("is reported when a process out of reach still holds its output", async () => {
    await start();
    const child = await leaveChild({ outOfReach: true });
    await expect(rpc.request("double/exit")).rejects.toThrow("The agent stopped unexpectedly.");
    await once(rpc, "stopped");
    expect(heard.slice(1)).toEqual([
      "The local engine's background work could not finish stopping. Its workspace files were preserved.",
      "stopped",
    ]);
    process.kill(child);
    await start();
  });

  it.each([
    ["heard", "output"],
    ["told anything", "input"],
  ])("counts as ended when it can't be %s any more", async (_name, stream) => {
    await start();
    const stopped = once(rpc, "stopped");
    const requests = rpc.request(`double/close-${stream}`).then(() => print(ownId));
    await expect(requests).rejects.toThrow("The agent stopped unexpectedly.");
    await stopped;
  });

  it("fails its start, too, when it is not there or ends before it is ready", async () => {
    const ended = once(rpc, "stopped");
    await expect(start("/no/engine")).rejects.toThrow("ENOENT");
    await ended;
    await expect(start("/bin/true")).rejects.toThrow("The agent stopped unexpectedly.");
  });
});

it("gives up a start that a stop overtakes, and starts nothing while it stops", async () => {
  const silent = join(home, "silent");
  writeFileSync(silent, "#!/bin/sh\nexec sleep 30\n", { mode: 0o700 });
  const [early] = await Promise.allSettled([start(silent), rpc.stop()]);
  expect(early).toMatchObject({
    reason: { message: "The local engine was stopped before startup finished." },
  });

  const late = start(silent);
  await expect.poll(() => rpc.running).toBe(true);
  const stopped = rpc.stop();
  await expect(start()).rejects.toThrow("The local engine is still stopping.");
  await expect(late).rejects.toThrow("Zundra stopped");
  await stopped;
  expect(heard).toEqual([]);
  await start();
});

it("runs a shipped engine from a copy, and knows when the installed one was replaced", async () => {
  const bin = installCodexDouble(join(home, "installed"));
  await start(bin);
  const staged = join(home, ".engine-bundle");
  expect(existsSync(join(staged, "bin/codex-code-mode-host"))).toBe(true);
  expect(existsSync(join(staged, "codex-resources"))).toBe(true);
  expect(rpc.hasBinaryChanged()).toBe(false);
  expect(rpc.hasBinaryChanged(codexDouble)).toBe(true);
  writeFileSync(join(home, "installed/codex-package.json"), '{"version":2}');
  expect(rpc.hasBinaryChanged()).toBe(true);
  await rpc.stop();
  expect(existsSync(staged)).toBe(false);
  expect(rpc.hasBinaryChanged(codexDouble)).toBe(false);
});

it("a kept copy serves until the installed engine is another, or the copy is damaged", async () => {
  const bin = installCodexDouble(join(home, "installed"));
  const companion = join(home, ".engine-bundle/bin/codex-code-mode-host");
  const copyOfNextStart = async () => {
    await start(bin, "kept");
    await rpc.stop();
    return statSync(companion).ctimeMs;
  };
  const first = await copyOfNextStart();
  expect(await copyOfNextStart()).toBe(first);
  writeFileSync(join(home, "installed/codex-package.json"), '{"version":2}');
  const second = await copyOfNextStart();
  expect(second).toBeGreaterThan(first);
  rmSync(join(home, ".engine-bundle/codex-resources/bwrap"));
  const third = await copyOfNextStart();
  expect(third).toBeGreaterThan(second);
  // As a power cut may leave it: all is there, and as long as it was.
  const copy = join(home, ".engine-bundle/bin/codex");
  const before = join(home, "before");
  spawnSync("touch", ["-r", copy, before]);
  writeFileSync(copy, Buffer.alloc(statSync(copy).size));
  spawnSync("touch", ["-r", before, copy]);
  await expect(copyOfNextStart()).rejects.toThrow("The agent stopped unexpectedly.");
  expect(await copyOfNextStart()).toBeGreaterThan(third);
});
