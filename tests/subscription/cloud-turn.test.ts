import { bridgeDesktopTurnStart } from "@zundra/protocol/bridge";
import { systemClock } from "@zundra/system/clock";
import { expect, test } from "vitest";
import { DesktopLocalTurns } from "../../main/bridge/turns/local-turns.ts";
import { engineWorkbench } from "../engine-workbench.ts";

const origin = "https://api.zundra.test";
const start = bridgeDesktopTurnStart.parse({
  type: "bridge.turn.start",
  requestId: "request",
  leaseId: "lease",
  chatId: "chat",
  turnId: "turn",
  deadlineMs: 1,
  workspaceId: "ws",
  billingSource: "google-subscription",
  selection: { agent: "zundra", model: "gemini-4-hydrogen", effort: "high", permission: "edit" },
  proxy: { url: `${origin}/internal/desktop/turn`, token: "zdt1.secret" },
  prompt: "Look",
});

test("our own engine works on a turn of the cloud with the Google account that is connected here", async () => {
  const { engine, root, folder, workbench, createDeviceRuntime } = await engineWorkbench(
    { hasGoogleAccount: true },
    { version: "1.5.9", scripts: [{ prompt: "Look", steps: [{ text: "It is there." }] }] },
  );
  const turns = new DesktopLocalTurns({
    home: root,
    uid: "ada",
    origin,
    blobHostSuffix: "",
    authorize: () => true,
    createRuntime: createDeviceRuntime,
    createInference: (place) => workbench.subscription!.createInference(place),
    peers: { call: async () => ({}), takeMail: async () => "" },
    localFiles: () => [],
    told: () => {},
    clock: systemClock,
    onProblem: console.error,
  });
  const callbacks = { control: () => {}, item: () => {} };
  const { signal } = new AbortController();
  expect(await turns.run(start, folder, callbacks, signal)).toEqual({ text: "It is there." });
  expect(await turns.snapshot("chat", "turn")).toMatchObject({
    billingSource: "google-subscription",
  });
  await turns.close();
  expect(engine.faults()).toEqual([]);
});
