import { tmpdir } from "node:os";
import { afterEach, expect, test } from "vitest";
import { ManualClock } from "../../../../tests/doubles/manual-clock.ts";
import { ZundraAcpConnection, type ZundraAcpConnectionOptions } from "./acp-connection.ts";
import { ZundraAcpError } from "./acp-error.ts";

/** Answers requests by their method: "echo", "silent", "ask", "last words"; "write" writes what it is given. */
const agent = `
  const say = (message) => process.stdout.write(JSON.stringify({ jsonrpc: "2.0", ...message }) + "\\n");
  const raw = { write: (text) => process.stdout.write(Buffer.from(text, "latin1")) };
  require("node:readline").createInterface({ input: process.stdin }).on("line", (line) => {
    const { id, method, params } = JSON.parse(line);
    if (method === "echo") say({ id, result: params });
    else if (method === "write") raw.write(params);
    else if (method === "ask") say(params);
    else if (method === "refuse") say({ id, error: { code: params, message: "SECRET", data: "SECRET" } });
    else if (method === "last words") { say({ id, result: "bye" }); setImmediate(() => process.exit()); }
    else say({ method: "heard", params: { method, line: JSON.parse(line) } });
  });
`;

const open: ZundraAcpConnection[] = [];
afterEach(async () => {
  await Promise.all(open.splice(0).map((connection) => connection.stop()));
});

function connect(options: Partial<ZundraAcpConnectionOptions> = {}) {
  let tellClosed: (reason: Error) => void;
  const closed = new Promise<Error>((resolve) => (tellClosed = resolve));
  const heard: unknown[] = [];
  const waiting: ((value: unknown) => void)[] = [];
  const connection = new ZundraAcpConnection({
    binary: process.execPath,
    args: ["-e", agent],
    cwd: tmpdir(),
    env: {},
    onClose: (reason) => tellClosed(reason),
    onNotification: ({ params }) => {
      const next = waiting.shift();
      if (next) next(params);
      else heard.push(params);
    },
    ...options,
  });
  open.push(connection);
  const next = async () => heard.shift() ?? new Promise((resolve) => waiting.push(resolve));
  return { connection, closed, next };
}

const invalid = "The Zundra agent sent an invalid protocol frame.";
const line = (message: object) => `${JSON.stringify({ jsonrpc: "2.0", ...message })}\n`;

test.each([
  ["an empty line", "\n", invalid],
  ["no JSON", "{\n", invalid],
  ["a list", "[]\n", invalid],
  ["another protocol", '{"id":1,"result":1}\n', invalid],
  ["a broken letter", '"\xff"\n', invalid],
  ["an answer to null", line({ id: null, result: 1 }), invalid],
  [
    "both a result and an error",
    line({ id: 1, result: 1, error: { code: 1, message: "" } }),
    invalid,
  ],
  ["an answer with nothing", line({ id: 1 }), invalid],
  ["an error without a code", line({ id: 1, error: { message: "" } }), invalid],
  ["two requests with one id", line({ id: 9, method: "a" }).repeat(2), invalid],
  [
    "too many requests",
    Array.from({ length: 129 }, (_, id) => line({ id, method: "a" })).join(""),
    invalid,
  ],
  [
    "a line that is too long",
    `${"x".repeat(16_385)}\n`,
    "The Zundra agent exceeded the protocol frame limit.",
  ],
])("%s ends the connection, and everybody who waits hears why", async (_name, text, reason) => {
  const { connection, closed } = connect({
    maxFrameBytes: 16_384,
    onRequest: () => new Promise(() => {}),
  });
  const unanswered = connection.request("silent");
  for (const piece of text.match(/[^]{1,10000}/g) ?? []) connection.notify("write", piece);
  await expect(unanswered).rejects.toThrow(reason);
  expect((await closed).message).toBe(reason);
  expect(() => process.kill(connection.pid ?? 0, 0)).toThrow("ESRCH");
});

test("answers find their requests, and what nobody waits for any more is passed over", async () => {
  const clock = new ManualClock();
  const { connection, next } = connect({ clock });
  const cancel = new AbortController();
  const cancelled = connection.request("silent", undefined, { signal: cancel.signal });
  await next();
  cancel.abort();
  await expect(cancelled).rejects.toThrow("Request cancelled (-32800, silent).");
  expect(await next()).toMatchObject({
    line: { method: "$/cancel_request", params: { requestId: 1 } },
  });
  const late = connection.request("silent");
  const forEver = connection.request("silent", undefined, { timeoutMs: 0 });
  forEver.catch(() => {});
  const timeout = late.catch((error: Error) => error.message);
  await clock.pass(30_000);
  expect(await timeout).toBe("The Zundra agent timed out (silent).");
  connection.notify("ask", { id: 2, result: "late" });

  expect(await connection.request("echo", { a: "ü\u2028" })).toEqual({ a: "ü\u2028" });
  await expect(connection.request("refuse", -32000)).rejects.toThrow(
    /^Authentication required \(-32000, refuse\)\.$/,
  );
  expect(await connection.request("last words")).toBe("bye");
  await expect(forEver).rejects.toThrow("The Zundra agent disconnected.");
});

const refusal = (code: number, message: string) => ({ error: { code, message } });

test("a request of the agent's is answered once", async () => {
  let finish: ((result: string) => void) | undefined;
  let slow: AbortSignal | undefined;
  const { connection, next } = connect({
    onRequest: ({ method, signal }) => {
      if (method === "slow") slow = signal;
      if (method === "refused") throw new ZundraAcpError(-32602);
      if (method === "broken") throw new Error("SECRET");
      return method === "slow" ? new Promise((resolve) => (finish = resolve)) : undefined;
    },
  });
  const ask = async (id: unknown, method: string, params?: object) => {
    connection.notify("ask", { id, method, params });
    return ((await next()) as { line: object }).line;
  };
  expect(await ask(5, "none")).toMatchObject({ id: 5, result: null });
  expect(await ask("5", "refused")).toMatchObject(
    refusal(-32602, "Invalid or unsupported parameters"),
  );
  expect(await ask(5, "broken")).toMatchObject(
    refusal(-32603, "Agent or client failed to process the request"),
  );
  connection.notify("ask", { id: 7, method: "slow" });
  expect(await ask(undefined, "$/cancel_request", { requestId: 7 })).toMatchObject({
    id: 7,
    ...refusal(-32800, "Request cancelled"),
  });
  expect(slow?.aborted).toBe(true);
  finish?.("too late");
  expect(await ask(7, "none")).toMatchObject({ id: 7, result: null });
});

test("a process that pays no heed is killed, with what it has started", async () => {
  const script = `
    process.on("SIGTERM", () => {});
    const child = require("node:child_process").spawn("sleep", ["100"], { stdio: "inherit" });
    console.log(JSON.stringify({ jsonrpc: "2.0", method: "child", params: child.pid }));
    setInterval(() => {}, 1000);
  `;
  const { connection, next } = connect({ args: ["-e", script] });
  const child = (await next()) as number;
  await Promise.all([connection.stop(), connection.stop()]);
  await connection.stop();
  for (const pid of [child, connection.pid ?? 0])
    expect(() => process.kill(pid, 0)).toThrow("ESRCH");
  await expect(connection.request("echo")).rejects.toThrow(
    "The Zundra agent connection was closed.",
  );
});
