import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { firstSnapshot } from "../first-snapshot.ts";
import { StoredSettings } from "../settings/stored-settings.ts";
import type { WorkspaceSnapshot } from "../snapshot.ts";
import { decideSend } from "./send-refusals.ts";

beforeAll(() => vi.stubGlobal("document", { documentElement: { dataset: {} } }));
afterAll(() => vi.unstubAllGlobals());

type Changes = Partial<Omit<WorkspaceSnapshot, "chat" | "settings">> & {
  chat?: object;
  agents?: readonly object[];
};

/** Somebody with a key who has written something. */
function snapshotWith({ chat, agents, ...changes }: Changes): WorkspaceSnapshot {
  const first = firstSnapshot(undefined, new StoredSettings());
  const settings = {
    ...first.settings,
    ...(agents && { agents }),
  } as WorkspaceSnapshot["settings"];
  const open = chat && { agent: "zundra", model: first.config.model, turns: [], ...chat };
  const usual = { initialized: true, hasKey: true, draft: "Why?", settings };
  return { ...first, ...usual, ...(open && { chat: open as never }), ...changes };
}

const running = { status: "running" };
const codex = { agent: "codex", chat: { agent: "codex", model: "gpt-6" } } as const;
const facts = { isReview: false, hasQueue: true };

test.each<[string, Changes, Partial<typeof facts>, string, string?]>([
  ["a message", {}, {}, "send"],
  ["a file alone", { draft: "", attachments: [{} as never] }, {}, "send"],
  ["nothing", { draft: " " }, {}, "nothing"],
  ["a review without instructions", { draft: "" }, { isReview: true }, "send"],
  ["a message while the agent works", { chat: running }, {}, "queue"],
  ["nothing while the agent works", { chat: running, draft: "" }, {}, "stop"],
  [
    "a review while the agent works",
    { chat: running, draft: "" },
    { isReview: true },
    "refuse",
    "local.send.reviewBusy",
  ],
  [
    "a message that is too long to wait",
    { chat: running, draft: "x".repeat(200_001) },
    {},
    "refuse",
    "error.messageTooLong",
  ],
  [
    "a message where nothing can wait",
    { chat: running },
    { hasQueue: false },
    "refuse",
    "queue.unavailable",
  ],
  [
    "signed out",
    { identity: { status: "signed-out", user: null } },
    {},
    "refuse",
    "error.enterKey",
  ],
  [
    "an agent that isn't there",
    { agents: [{ id: "zundra", available: false }] },
    {},
    "refuse",
    "agent.unavailable",
  ],
  [
    "another agent than the chat's",
    { chat: { agent: "claude" } },
    {},
    "refuse",
    "error.chooseModel",
  ],
  [
    "while the key is loading",
    { hasKey: false, keyLoading: true },
    {},
    "refuse",
    "general.keyLoading",
  ],
  ["without anybody who pays", { hasKey: false }, {}, "refuse", "access"],
  [
    "Codex on its own account, signed out",
    { ...codex, agents: [{ id: "codex", signedIn: false }] },
    {},
    "refuse",
    "agent.codexSignIn",
  ],
  [
    "an agent that must be prepared",
    { agents: [{ id: "zundra", ready: false, canPrepare: true }] },
    {},
    "refuse",
    "local.send.prepare",
  ],
])("%s", (_name, changes, more, decision, reason) => {
  const decided = decideSend({ snapshot: snapshotWith(changes), ...facts, ...more });
  const refusal = decided.do === "refuse" ? decided.refusal : undefined;
  expect([decided.do, refusal?.text ?? refusal?.opens]).toEqual([decision, reason]);
});
