import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import { closeServer, listenOnLoopback } from "@zundra/system/loopback-server";
import { expect, onTestFinished, test } from "vitest";
import type { ProcessProbe } from "../processes/probe.ts";
import { ZundraRuntimeControl } from "./runtime-control.ts";

type Answer = (request: IncomingMessage, response: ServerResponse) => void;

/** A port that knows the conversation, or only says so of another. */
async function serve(answer: Answer, cascadeId = "root"): Promise<number> {
  const server = createServer((request, response) => {
    request.resume();
    const isGreeting = request.url?.endsWith("/GetCascadeTrajectory");
    if (isGreeting) response.end(JSON.stringify({ trajectory: { cascadeId } }));
    else answer(request, response);
  });
  onTestFinished(() => closeServer(server));
  return listenOnLoopback(server);
}

const nobody: Answer = (_request, response) => void response.writeHead(404).end();

/** The owner has the first ports, its worker the others. */
function control(ports: number[], workerPorts?: number[], changes: Partial<ProcessProbe> = {}) {
  const probe = {
    identity: async () => "engine",
    runs: async () => true,
    listeningPorts: async (pid: number) => (pid === 7 ? ports : (workerPorts ?? [])),
    sessionWorker: async () => {
      if (!workerPorts) throw new Error("There is none.");
      return { pid: 8, identity: "engine", alive: () => true };
    },
    ...changes,
  } as Partial<ProcessProbe> as ProcessProbe;
  const owner = { pid: 7, binary: "/agy", version: "1.5.9", sessionId: "root", probe };
  return new ZundraRuntimeControl({ ...owner, active: () => true });
}

test("the service is the port that knows the conversation, of the engine or its worker", async () => {
  const own = await serve((_request, response) => void response.end('{"tasks":[]}'));
  const foreign = await serve(nobody, "another");
  const found = control([foreign, own]);
  await found.connect();
  expect(await found.invoke("ListBackgroundTasks", {})).toEqual({ tasks: [] });
  await control([foreign], [own]).connect();
  // The ninth is never asked.
  const late = control([...Array<number>(8).fill(foreign), own]).connect();
  await expect(late).rejects.toThrow("account service is unavailable");
  found.close();
  await expect(found.invoke("ListBackgroundTasks", {})).rejects.toThrow("operation is unavailable");
});

test("another process behind the port is never asked", async () => {
  const port = await serve(nobody);
  let identity = "engine";
  const changed = control([port], undefined, { identity: async () => identity });
  await changed.connect();
  identity = "another";
  await expect(changed.invoke("ListBackgroundTasks", {})).rejects.toThrow("process changed");
  const other = control([port], undefined, { runs: async () => false });
  await expect(other.connect()).rejects.toThrow("process changed");
});

test.each<[string, Answer, string]>([
  ["a refusal", nobody, "could not complete this request"],
  ["a list", (_request, response) => void response.end("[]"), "could not complete this request"],
  ["too much", (_request, response) => void response.end("x".repeat(2_097_153)), "could not read"],
  ["silence", () => undefined, "could not reach its service"],
])("a bad answer is told in a sentence of ours: %s", async (_name, answer, sentence) => {
  const asking = control([await serve(answer)]);
  await asking.connect();
  const reply = asking.invoke("ListBackgroundTasks", {}, { timeoutMs: 2000 });
  await expect(reply).rejects.toThrow(sentence);
});

const envelope = (flags: number, text: string): Buffer => {
  const head = Buffer.alloc(5);
  head[0] = flags;
  head.writeUInt32BE(text.length, 1);
  return Buffer.concat([head, Buffer.from(text)]);
};
const end = envelope(2, "{}");
const tooLong = Buffer.from([0, 1, 0, 0, 0, 0]);

test.each<[string, Buffer[], string | undefined]>([
  ["an end", [end], undefined],
  ["an error", [envelope(2, '{"error":{}}')], "could not complete this request"],
  ["no end", [], "ended before completion"],
  ["half a message", [end, Buffer.from([0])], "ended before completion"],
  ["a packed message", [envelope(1, "{}"), end], "unsupported service event"],
  ["no record", [envelope(0, "[]"), end], "invalid service event"],
  ["a message without limit", [tooLong, end], "exceeded its limit"],
])("a stream is heard until its end: %s", async (_name, rest, sentence) => {
  const bytes = Buffer.concat([envelope(0, '{"a":1}'), envelope(0, '{"a":2}'), ...rest]);
  const port = await serve((_request, response) => {
    response.writeHead(200, { "content-type": "application/connect+json" });
    // However it is cut.
    for (const byte of bytes) response.write(Buffer.from([byte]));
    response.end();
  });
  const listening = control([port]);
  await listening.connect();
  const heard: unknown[] = [];
  const failure = await listening
    .stream("StreamAgentStateUpdates", {}, (message) => heard.push(message))
    .catch((error: Error) => error.message);
  expect(heard).toEqual([{ a: 1 }, { a: 2 }]);
  expect(failure ?? "").toContain(sentence ?? "");
});
