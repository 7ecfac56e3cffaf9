import { spawn } from "node:child_process";
import { join } from "node:path";
import { createInterface } from "node:readline";
import { Client } from "@modelcontextprotocol/sdk/client/index.js";
import { StdioClientTransport } from "@modelcontextprotocol/sdk/client/stdio.js";
import { programFolder } from "@zundra/system/program-folder";
import { expect, onTestFinished, test, vi } from "vitest";
import type { ToolLease } from "../../main/workbench/tools/service/tool-service.ts";
import { toolBench, type ToolBenchOptions } from "./tool-bench.ts";

const bridge = {
  command: process.execPath,
  args: [join(programFolder, "dist/helpers/tool-bridge.mjs")],
};

const openBench = (options: ToolBenchOptions = {}) => toolBench({ bridge, ...options });

test("an ordinary client lists the tools and calls them, and ends a call", async () => {
  const started = vi.fn<() => void>();
  const ended = vi.fn<() => void>();
  const bench = await openBench({
    peers: {
      call: (_owner, _name, _args, signal) =>
        new Promise((_resolve, reject) => {
          started();
          signal.addEventListener("abort", () => reject(signal.reason as Error));
          signal.addEventListener("abort", ended);
        }),
      take: () => ({ text: "Hello from chat 2", putBack: () => undefined }),
    },
  });
  const client = new Client({ name: "test", version: "1" });
  const problems: Error[] = [];
  Object.assign(client, { onerror: (error: Error) => problems.push(error) });
  await client.connect(new StdioClientTransport(bench.lease.mcp));
  onTestFinished(() => client.close());

  const { tools } = await client.listTools();
  expect(tools.map(({ name }) => name)).toEqual(bench.lease.tools().map(({ name }) => name));
  const chart = { labels: ["a"], datasets: [{ label: "b", data: [1] }] };
  const result = await client.callTool({ name: "render_chart", arguments: chart });
  expect(result).toMatchObject({ isError: false, structuredContent: { source: "local" } });
  expect((result.content as object[]).at(-1)).toEqual({ type: "text", text: "Hello from chat 2" });

  const caller = new AbortController();
  const call = client.callTool({ name: "list_peer_sessions" }, undefined, {
    signal: caller.signal,
  });
  await vi.waitFor(() => expect(started).toHaveBeenCalled());
  caller.abort();
  await expect(call).rejects.toThrow("aborted");
  await vi.waitFor(() => expect(ended).toHaveBeenCalled());
  expect(problems).toEqual([]);
});

test("of an answer that no agent would take whole comes as much as it takes", async () => {
  const bench = await openBench({
    peers: {
      call: () => Promise.resolve({ sessions: "a".repeat(8_000_000) }),
      take: () => ({ text: "", putBack: () => undefined }),
    },
  });
  const client = new Client({ name: "test", version: "1" });
  await client.connect(new StdioClientTransport(bench.lease.mcp));
  onTestFinished(() => client.close());
  const { content, structuredContent } = await client.callTool({ name: "list_peer_sessions" });
  const [{ text = "" } = {}] = content as { text?: string }[];
  expect(text.length).toBeGreaterThan(44_000);
  expect(text).toContain("The answer was cut here.");
  expect(structuredContent).toBeUndefined();
});

/** Speaks to the bridge line by line. */
function openLine({ mcp }: ToolLease, env: Record<string, string> = {}) {
  const child = spawn(mcp.command, mcp.args, { env: { ...process.env, ...mcp.env, ...env } });
  onTestFinished(() => void child.kill());
  const answers = createInterface({ input: child.stdout })[Symbol.asyncIterator]();
  const errors: Buffer[] = [];
  child.stderr.on("data", (chunk: Buffer) => errors.push(chunk));
  return {
    errors,
    exit: new Promise<number | null>((resolve) => child.on("exit", resolve)),
    close: () => child.stdin.end(),
    ask: async (message: object | string) => {
      const line = typeof message === "string" ? message : JSON.stringify(message);
      child.stdin.write(`${line}\n`);
      const { value } = await answers.next();
      return JSON.parse(value as string) as { error?: { code: number; message: string } };
    },
  };
}

const request = (method: string, params?: object, id: unknown = 1) => ({
  jsonrpc: "2.0",
  id,
  method,
  params,
});

test("the bridge refuses what it must, and serves on", async () => {
  const { lease } = await openBench();
  const { ask, close, exit, errors } = openLine(lease);
  const list = request("tools/list");
  expect(await ask(request("ping"))).toMatchObject({ result: {} });
  expect((await ask(list)).error?.message).toBe("Initialize the private media connection first.");
  const old = request("initialize", { protocolVersion: "2024-11-05" });
  expect(await ask(old)).toMatchObject({ result: { protocolVersion: "2024-11-05" } });
  for (const [message, code] of [
    ["{", -32700],
    [`"${"a".repeat(1_048_576)}"`, -32700],
    ["[]", -32600],
    [request("ping", {}, {}), -32600],
    [request("resources/list"), -32601],
  ] as const) {
    expect((await ask(message)).error?.code).toBe(code);
  }
  const chart = { name: "render_chart", arguments: { labels: ["a"], datasets: [{ data: [1] }] } };
  const answer = await ask(request("tools/call", chart));
  expect(answer).toMatchObject({ result: { isError: false } });
  expect(answer).not.toHaveProperty("result.structuredContent");

  await lease.end();
  expect((await ask(request("tools/call", chart))).error).toEqual({
    code: -32001,
    message: "The owning media turn has ended or is unavailable.",
  });
  close();
  expect(await exit).toBe(0);
  expect(errors).toEqual([]);
});

test("an agent whose model sees nothing beside a record gets none", async () => {
  const { lease } = await openBench();
  const { ask } = openLine(lease);
  const clientInfo = { name: "claude-code", version: "2" };
  await ask(request("initialize", { protocolVersion: "2025-11-25", clientInfo }));
  const answer = await ask(request("tools/call", { name: "read_url", arguments: {} }));
  expect(answer).toMatchObject({ result: { isError: true } });
  expect(answer).not.toHaveProperty("result.structuredContent");
});

test.each([
  ["another host", { ZUNDRA_MEDIA_ENDPOINT: "http://localhost:1/" }],
  ["a short token", { ZUNDRA_MEDIA_TOKEN: "a".repeat(42) }],
])("with %s the bridge doesn't start", async (_what, env) => {
  const { lease } = await openBench();
  expect(await openLine(lease, env).exit).toBe(1);
});
