import { createServer, type Server } from "node:http";
import { closeServer, listenOnLoopback } from "@zundra/system/loopback-server";
import { expect, onTestFinished, test } from "vitest";
import { LocalGateways } from "./local-gateways.ts";

test("both gateways run or none, and each run has a token of its own", async () => {
  const other = createServer();
  const taken = await listenOnLoopback(other);
  onTestFinished(() => closeServer(other));
  const made: Server[] = [];
  const create = () => {
    made.push(createServer());
    return made.at(-1)!;
  };
  const open = (codex: number) =>
    new LocalGateways({
      ports: { claude: 0, codex },
      checkPayer: () => {},
      createClaude: create,
      createCodex: create,
    });
  const blocked = open(taken);
  await expect(blocked.start()).rejects.toThrow(`already uses port ${taken}`);
  expect([blocked.isRunning, made.some(({ listening }) => listening)]).toEqual([false, false]);

  const gateways = open(0);
  const token = await gateways.start();
  expect(await gateways.start()).toBe(token);
  expect(made.filter(({ listening }) => listening)).toHaveLength(2);
  await gateways.stop();
  expect(await gateways.start()).not.toBe(token);
  await gateways.stop();
});
