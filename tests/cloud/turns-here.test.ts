import { readdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { AccountExtension } from "@zundra/protocol/records/account-extensions";
import type { TurnSubmission } from "@zundra/protocol/session";
import { systemClock } from "@zundra/system/clock";
import { sha256 } from "@zundra/system/sha256";
import { beforeAll, expect, onTestFinished, test, vi } from "vitest";
import { LocalBridge } from "../../main/bridge/local-bridge.ts";
import { DesktopLocalTurns } from "../../main/bridge/turns/local-turns.ts";
import { type AgentWorkbench, claudeWorkbench, codexWorkbench } from "../agent-workbench.ts";
import { interrupt, submit } from "../doubles/workspace-service/chats/submissions.ts";
import { message } from "../doubles/workspace-service/plain-client.ts";
import type { ModelStep } from "../doubles/model-script.ts";
import { startWorkspaceService } from "../doubles/workspace-service/workspace-service.ts";
import { engineWorkbench } from "../engine-workbench.ts";
import { realClaude } from "../real-claude.ts";
import { realCodex } from "../real-codex.ts";

// Each starts a tool several times.
vi.setConfig({ testTimeout: 60_000 });

beforeAll(async () => {
  await Promise.all([realCodex(), realClaude()]);
}, 180_000);

/** A computer that works for the account's chats elsewhere, in one mounted folder. */
async function connect(
  computer: Pick<
    AgentWorkbench,
    "gemini" | "root" | "folder" | "workbench" | "createDeviceRuntime"
  >,
) {
  const { gemini, root: home, folder, workbench } = computer;
  const { subscription } = workbench;
  const service = await startWorkspaceService({
    verifyIdToken: async (uid) => ({ uid }),
    gemini,
  });
  const ada = service.account("ada");
  ada.billingSource = "google-api";
  const localTurns = new DesktopLocalTurns({
    home,
    uid: "ada",
    origin: service.url,
    blobHostSuffix: "",
    authorize: () => true,
    createRuntime: computer.createDeviceRuntime,
    createInference: subscription && ((root) => subscription.createInference(root)),
    peers: { call: async () => ({}), takeMail: async () => "" },
    localFiles: () => [],
    told: () => {},
    clock: systemClock,
    onProblem: console.error,
  });
  const bridge = new LocalBridge({
    home,
    uid: "ada",
    origin: service.url,
    appVersion: "",
    ephemeral: false,
    token: async () => "ada",
    services: () => ({ localTurns }),
    previewPorts: () => [],
    tell: () => {},
    tellConflicts: () => {},
    blobHostSuffix: "",
    workChanged: () => {},
    onProblem: console.error,
  });
  onTestFinished(async () => {
    await bridge.close();
    await localTurns.close();
    await service.close();
  });
  const { workspaceId } = bridge.mounts.mount(folder);
  await bridge.connection.ensure();
  const device = ada.bridges.get(bridge.deviceId);
  return { ada, device, workspaceId, localTurns };
}

interface Place {
  open: typeof codexWorkbench | typeof claudeWorkbench;
  selection: Pick<TurnSubmission["selection"], "agent" | "model" | "effort">;
  write: (path: string) => ModelStep;
  /** Looks at a skill. */
  read: (path: string) => ModelStep;
  /** Before the names of the program's own tools. */
  prefix: string;
}

const codex: Place = {
  open: codexWorkbench,
  selection: { agent: "codex", model: "gpt-5.5", effort: "medium" },
  prefix: "",
  read: (path) => ({ calls: [{ name: "exec_command", args: { cmd: `cat '${path}'` } }] }),
  write: (path) => ({
    calls: [
      {
        name: "apply_patch",
        args: { input: `*** Begin Patch\n*** Add File: ${path}\n+tidy\n*** End Patch` },
      },
    ],
  }),
};
const skill: AccountExtension = {
  id: `skill-${"a".repeat(32)}`,
  kind: "skill",
  name: "tidy",
  enabled: true,
  files: [{ path: "SKILL.md", data: Buffer.from("Sweep the floor.").toString("base64") }],
};

const claude: Place = {
  open: claudeWorkbench,
  selection: { agent: "claude", model: "claude-sonnet-5-5", effort: "medium" },
  prefix: "mcp__zundra_tools__",
  read: () => ({ calls: [{ name: "Skill", args: { skill: "zundra:tidy" } }] }),
  write: (path) => ({ calls: [{ name: "Write", args: { file_path: path, content: "tidy\n" } }] }),
};

async function workForCloud({ open, selection, write, read, prefix }: Place) {
  const computer = await open();
  const { maker, folder, root } = computer;
  const { ada, device, workspaceId } = await connect(computer);
  const place = { storageMode: "local", targetDeviceId: device.deviceId, workspaceId } as const;

  ada.extensions.replace("another device", [skill]);

  // The folder of this chat lies in the cloud. The others go on meanwhile.
  const { files } = ada.chats.add({ id: "d", ...place, storageMode: "cloud" });
  const call = {
    name: `${prefix}workspace_write_file`,
    args: { path: "there.txt", content: "" },
  };
  maker.script("Over there", [{ calls: [call] }, { text: "Written." }]);
  const there = { ...selection, permission: "full" } as const;
  submit(ada, "d", { ...message("Over there"), selection: there });

  const chat = ada.chats.add({ id: "c", ...place });
  const say = (text: string) => {
    const own = message(text);
    submit(ada, "c", {
      ...own,
      selection: { ...own.selection, ...selection, permission: "ask" },
    });
    return chat.running!.id;
  };
  const ended = () => expect.poll(() => chat.running, { timeout: 30_000 }).toBeUndefined();

  maker.script("Tidy up", [write(join(folder, "new.txt")), { text: "Done." }]);
  const first = say("Tidy up");
  await expect.poll(() => chat.document.requests).toHaveLength(1);
  ada.chats.answer(chat.document.requests[0]!.id, { decision: "accept" });
  await ended();
  await expect.poll(() => [...files.keys()]).toEqual(["there.txt"]);
  expect(readdirSync(folder)).toEqual(["new.txt"]);

  maker.script("Think", [{ text: "Hm", ending: "hangs" }]);
  say("Think");
  await expect.poll(() => JSON.stringify(chat.running?.items)).toContain("Hm");
  interrupt(ada, chat);
  await ended();

  const copy = join(root, "cloud-local-runtime", sha256("ada"), sha256("c"));
  const tidy = read(join(copy, "imported-skills/tidy/SKILL.md"));
  maker.script("And now?", [tidy, { text: "I know." }]);
  say("And now?");
  await ended();
  expect(JSON.stringify(maker.requests.at(-1)!.body)).toMatch(/Done\..*Sweep the floor/);
  expect(chat.document.turns.map(({ status }) => status)).toEqual([
    "completed",
    "interrupted",
    "completed",
  ]);

  writeFileSync(join(folder, "own.txt"), "mine");
  const order = { executionRequestId: first, action: "rollback", payload: {} };
  const report = await device.request("bridge.turn.control", order, {
    workspaceId,
    chatId: "c",
    turnId: first,
  });
  expect(report).toMatchObject({ restoredFilesCount: 1, plan: { chatId: "c", turnId: first } });
  expect(readdirSync(folder)).toEqual(["own.txt"]);
}

// Most of the time an agent starts, so both do so at once.
test("Codex and Claude Code work on turns of the cloud, which answers, stops and takes back", async () => {
  await Promise.all([codex, claude].map(workForCloud));
});

test("our own engine works on a turn of the cloud with the Google account that is connected here", async () => {
  const computer = await engineWorkbench(
    { hasGoogleAccount: true },
    { version: "1.5.9", scripts: [{ prompt: "Look", steps: [{ text: "It is there." }] }] },
  );
  const { ada, device, workspaceId } = await connect(computer);
  const { pairCode: code } = ada.subscription.begin() as { pairCode: string };
  ada.subscription.pair({ code, device: device.deviceId, email: "ada@x.test" });
  ada.billingSource = "google-subscription";
  const place = { storageMode: "local", targetDeviceId: device.deviceId, workspaceId } as const;
  const chat = ada.chats.add({ id: "c", ...place });
  const own = { agent: "zundra", model: "gemini-4-hydrogen", effort: "high" } as const;
  submit(ada, "c", { ...message("Look"), selection: { ...own, permission: "ask" } });
  await expect.poll(() => chat.running).toBeUndefined();
  expect(chat.document.turns).toMatchObject([{ status: "completed" }]);
  expect(JSON.stringify(chat.document.turns)).toContain("It is there.");
  expect(computer.engine.faults()).toEqual([]);
});
