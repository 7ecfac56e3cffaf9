import { createServer } from "node:http";
import { closeServer, listenOnLoopback } from "@zundra/system/loopback-server";
import { expect, test, vi } from "vitest";
import { CODEX_PORT, GATEWAY_PORT, LocalGateways } from "./local-gateways.ts";

/** Others may use the real ones while the tests run. */
vi.mock(import("@zundra/system/loopback-server"), async (importOriginal) => {
  const original = await importOriginal();
  const ports = new Map<number, number>();
  return {
    ...original,
    async listenOnLoopback(server, { port = 0 } = {}) {
      const used = await original.listenOnLoopback(server, { port: ports.get(port) ?? 0 });
      ports.set(port, used);
      return used;
    },
  };
});

const silent = () => createServer();

test("both gateways run or none, and each run has a token of its own", async () => {
  const tokens: string[] = [];
  const gateways = new LocalGateways({
    checkPayer: () => {},
    createClaude: silent,
    createCodex: silent,
  });
  tokens.push(await gateways.start(), await gateways.start());
  await gateways.stop();
  const other = silent();
  await listenOnLoopback(other, { port: CODEX_PORT });
  await expect(gateways.start()).rejects.toThrow(`already uses port ${CODEX_PORT}`);
  expect(gateways.isRunning).toBe(false);
  const free = silent();
  await listenOnLoopback(free, { port: GATEWAY_PORT });
  await Promise.all([other, free].map(closeServer));
  tokens.push(await gateways.start());
  await gateways.stop();
  expect([tokens[0] === tokens[1], tokens[1] === tokens[2]]).toEqual([true, false]);
});
