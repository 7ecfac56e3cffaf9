import { beforeAll, expect, test, vi } from "vitest";
import { type SnapshotChanges, snapshotWith } from "../../../../tests/composer/snapshot.ts";
import { composerHint } from "./composer-hint.ts";

beforeAll(() => void vi.stubGlobal("document", { documentElement: { dataset: {} } }));

const agents = (...entries: object[]) => ({ agents: entries });
const codex = { agent: "codex", config: { model: "gpt-6" } } as unknown as SnapshotChanges;
const subscription = { googleSubscription: { connected: true, tier: "Pro" } };

test.each<[string, SnapshotChanges, object | undefined]>([
  ["everything is there", {}, undefined],
  ["nothing was read yet", { hasKey: false, initialized: false }, undefined],
  ["nothing pays", { hasKey: false }, { kind: "no-source", isOutOfCredits: false }],
  [
    "the device with Google's plan is away",
    { hasKey: false, settings: { googleSubscription: { connected: true, online: false } } },
    { kind: "plan-away" },
  ],
  ["nothing pays for what runs already", { hasKey: false, chat: { status: "running" } }, undefined],
  [
    "the program of the agent is missing",
    { settings: agents({ id: "zundra", ready: false, canPrepare: true }) },
    { kind: "prepare", agents: ["zundra"] },
  ],
  [
    "Codex has no account",
    { ...codex, hasKey: false, settings: agents({ id: "codex", ready: true }) },
    { kind: "unconnected", agent: "Codex" },
  ],
  [
    "Google's plan can't pay for Codex",
    {
      ...codex,
      hasKey: false,
      settings: { ...agents({ id: "codex", ready: true }), ...subscription },
    },
    { kind: "other-plan", agent: "Codex", plan: "Pro" },
  ],
  [
    "the key pays where the plan can't",
    {
      agent: "codex",
      settings: {
        ...agents({ id: "codex", ready: true }, { id: "zundra", ready: true }),
        ...subscription,
      },
    },
    { kind: "backup", agent: "Codex", source: "google-api" },
  ],
])("when %s, the composer knows what to say", (_what, changes, hint) => {
  expect(composerHint(snapshotWith(changes))).toEqual(hint);
});
