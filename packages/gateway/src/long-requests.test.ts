import { createServer } from "node:http";
import { closeServer, listenOnLoopback } from "@zundra/system/loopback-server";
import { expect, onTestFinished, test } from "vitest";
import { patientClient } from "./long-requests.ts";

test("fetch waits as long as it is told to", async () => {
  const server = createServer(() => undefined);
  onTestFinished(() => closeServer(server));
  const address = `http://127.0.0.1:${await listenOnLoopback(server)}/`;
  const asked = { dispatcher: await patientClient(50) } as RequestInit;
  const failure = (await fetch(address, asked).catch((error: Error) => error)) as Error;
  expect(failure.cause).toMatchObject({ code: "UND_ERR_HEADERS_TIMEOUT" });
});
