import { createServer } from "node:http";
import { closeServer, listenOnLoopback } from "@zundra/system/loopback-server";
import { expect, onTestFinished, test } from "vitest";
import { ensureLongTimeoutFetchDispatcher } from "./long-requests.ts";

test("fetch waits as long as it is told to", async () => {
  const server = createServer(() => undefined);
  onTestFinished(() => closeServer(server));
  const address = `http://127.0.0.1:${await listenOnLoopback(server)}/`;
  await ensureLongTimeoutFetchDispatcher(50);
  const failure = (await fetch(address).catch((error: Error) => error)) as Error;
  expect(failure.cause).toMatchObject({ code: "UND_ERR_HEADERS_TIMEOUT" });
});
