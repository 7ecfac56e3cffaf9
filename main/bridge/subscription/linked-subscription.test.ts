import { mkdirSync, mkdtempSync, realpathSync, rmSync, truncateSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { bridgeSubscriptionTurnStart } from "@zundra/protocol/bridge";
import type { TurnItem } from "@zundra/protocol/records/turn";
import { expect, onTestFinished, type TestContext, test, vi } from "vitest";
import { connectedSubscription } from "../../../tests/doubles/google-subscription.ts";
import { ScriptedRuntime } from "../../../tests/doubles/scripted-runtime.ts";
import { testWorkbench } from "../../../tests/doubles/test-workbench.ts";
import { mediaArtifactDirectoryParts } from "../../files/runtime-paths.ts";
import { ZundraSubscriptionToolClient } from "../../workbench/subscription/tool-client.ts";
import { LinkedSubscription } from "./linked-subscription.ts";
import { MadeFiles } from "./made-files.ts";

const origin = "https://api.zundra.test";
const blobHostSuffix = ".blobs.zundra.test";

async function open(context: TestContext, scripts: object[]) {
  const { root: home, double, account, engine } = await connectedSubscription(context);
  double.set({ scripts: scripts as never });
  const client = new ZundraSubscriptionToolClient({ account, engine });
  const { workbench, close } = testWorkbench(new ScriptedRuntime());
  context.onTestFinished(async () => {
    await client.stop();
    await close();
  });
  const linked = new LinkedSubscription({
    uid: "ada",
    blobHostSuffix,
    home,
    origin,
    account,
    client,
    tools: workbench.tools,
    peers: { call: async () => ({}), takeMail: async () => "" },
  });
  return { home, linked, email: account.snapshot().email ?? "" };
}

const start = (fields: object = {}) =>
  bridgeSubscriptionTurnStart.parse({
    type: "bridge.subscription.turn",
    requestId: "r",
    leaseId: "l",
    chatId: "c",
    turnId: "t",
    deadlineMs: 1,
    workspaceId: "ws",
    prompt: "Look",
    model: "gemini-4-hydrogen",
    ...fields,
  });

const callbacks = () => ({
  control: vi.fn<() => void>(),
  item: vi.fn<(item: TurnItem) => void>(),
  delta: vi.fn<(text: string) => void>(),
  thought: vi.fn<(text: string) => void>(),
  artifact: vi.fn<(file: object) => void>(),
  confirm: vi.fn<() => Promise<boolean>>(),
});
const { signal } = new AbortController();

test("the engine works on a turn of the cloud, and what it says, does and makes goes there", async (context) => {
  const { home, linked, email } = await open(context, [
    { prompt: "Be short.\n\nLook", steps: [{ thought: "Hm", text: "Found." }] },
  ]);
  const made = join(home, ...mediaArtifactDirectoryParts("c", "t"));
  mkdirSync(made, { recursive: true });
  writeFileSync(join(made, "plan.svg"), "<svg/>");
  const heard = callbacks();
  const files = [{ path: "rule.md", data: Buffer.from("Be short.").toString("base64") }];
  const extensions = [{ id: "rule-short", kind: "rule", name: "Short", enabled: true, files }];
  const run = linked.run(start({ email, extensions }), undefined, heard, signal);
  expect(await run).toEqual({ text: "Found." });
  expect(heard.delta).toHaveBeenCalledWith("Found.");
  expect(heard.thought).toHaveBeenCalledWith("Hm");
  const dataB64 = Buffer.from("<svg/>").toString("base64");
  const file = { relPath: ".zundra-artifacts/plan.svg", mimeType: "image/svg+xml", dataB64 };
  expect(heard.artifact.mock.calls).toEqual([[file]]);
});

const file = (fields: object) => ({
  url: `https://${"0".repeat(32)}${blobHostSuffix}/zundra-workspaces/tenants/ada/cas/aa/${"a".repeat(64)}`,
  name: "a.txt",
  size: 1,
  sha256: "a".repeat(64),
  mimeType: "text/plain",
  ...fields,
});

test("a turn that isn't in order never reaches the engine", async (context) => {
  const { linked, email } = await open(context, []);
  const cases: [code: string, fields: object][] = [
    ["subscription_device_offline", { email: "somebody@else.test" }],
    ["invalid_subscription_request", { model: "other" }],
    ["invalid_cloud_workspace_grant", { execution: "cloud" }],
    ["unsupported_subscription_attachment", { files: [file({ name: "../a" })] }],
    ["unsupported_subscription_attachment", { files: [file({ size: 25_165_825 })] }],
  ];
  for (const [code, fields] of cases) {
    const run = linked.run(start(fields), undefined, callbacks(), signal);
    await expect(run).rejects.toThrow(code);
  }
  const request = { text: "Hello", model: "gemini-4-hydrogen", effort: "low" } as const;
  await expect(linked.text(request, "somebody@else.test")).rejects.toThrow(
    "Connect the selected Google account on this device.",
  );
  expect(await linked.text(request, email)).not.toBe("");
});

test("what fits into no message is uploaded for a project in the cloud, and stays here for any other", async () => {
  const folder = realpathSync(mkdtempSync(join(tmpdir(), "made-")));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const [send, publish] = [vi.fn<() => void>(), vi.fn<() => Promise<void>>()];
  publish.mockResolvedValue();
  const make = (size: number) => {
    writeFileSync(join(folder, "a.png"), "");
    truncateSync(join(folder, "a.png"), size * 1024 * 1024);
  };
  make(5);
  await new MadeFiles({ folder, send }).sent();
  await new MadeFiles({ folder, send, publish }).sent();
  expect(publish).toHaveBeenCalledTimes(1);
  make(21);
  await new MadeFiles({ folder, send }).sent();
  const tooLarge = new MadeFiles({ folder, send, publish }).sent();
  await expect(tooLarge).rejects.toThrow("subscription_artifact_too_large");
  expect(publish).toHaveBeenCalledTimes(1);
  expect(send).not.toHaveBeenCalled();
});
