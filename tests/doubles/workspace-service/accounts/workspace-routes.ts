import { modelCatalog } from "@zundra/protocol/models";
import { EntitlementSummary } from "@zundra/protocol/entitlements";
import type { UsageAggregate, UsageSummary } from "@zundra/protocol/records/usage";
import { recordIdSchema } from "@zundra/protocol/schemas";
import * as z from "zod/mini";
import { route } from "../transport/route.ts";
import type { Account } from "./account.ts";

const id = recordIdSchema;
const text = z.optional(z.string());
const usageOptions = z.strictObject({
  timeZone: text,
  year: z.optional(z.int()),
  from: text,
  to: text,
  origin: z.optional(z.enum(["all", "workspace", "native"])),
  agent: text,
});

export const workspaceRoutes = [
  route("GET /health", { open: true }, ({ account }) => {
    return { geminiApiKeyConfigured: account.key !== "" };
  }),
  route("GET /v1/daily-vignette", { open: true, query: ["date"] }, ({ query }) => {
    return { vignette: vignetteOf(query.date ?? "") };
  }),
  route("POST /v1/account/sync", {}, ({ account }) => ({ entitlements: entitlementsOf(account) })),
  route("POST /v1/workspace/socket-ticket", {}, ({ account }) => {
    return { ticket: account.world.tickets.give(account) };
  }),
  route("GET /v1/workspace/bootstrap", {}, ({ account }) => {
    const { features, projects, devices, key } = account;
    return {
      features,
      settings: settingsOf(account),
      projects: projects.all,
      devices: devices.rows,
      key: { hasKey: key !== "" },
    };
  }),
  route(
    "PATCH /v1/workspace/settings",
    { body: z.record(z.string(), z.unknown()) },
    ({ account, body }) => {
      Object.assign(account.preferences, body);
      account.pages.changed();
      return {};
    },
  ),
  route(
    "PUT /v1/workspace/key",
    { body: z.strictObject({ key: z.string() }) },
    ({ account, body }) => {
      if (account.keyProblem) return { saved: false, reason: account.keyProblem };
      account.key = body.key;
      account.pages.changed();
      return { saved: true };
    },
  ),
  route("DELETE /v1/workspace/key", {}, ({ account }) => {
    account.key = "";
    account.pages.changed();
    return {};
  }),
  route("POST /v1/workspace/usage", { body: usageOptions }, ({ account, body }) =>
    usageOf(account, body.timeZone ?? "UTC"),
  ),
  route("DELETE /v1/devices/:device", {}, ({ account, ids }) => {
    account.devices.remove(ids.device);
    return {};
  }),
  route("GET /v1/devices/push-config", { query: ["deviceId"] }, () => ({})),
  route("POST /v1/devices/push-token", { body: z.looseObject({}) }, () => ({})),
  route("DELETE /v1/devices/push-token/:device", {}, () => ({})),
  route(
    "POST /v1/devices/client-anchor",
    { body: z.strictObject({ candidateId: id }) },
    ({ body }) => ({ anchorId: body.candidateId }),
  ),
  route("GET /v1/workspace/voice", {}, () => ({})),
  route(
    "POST /v1/workspace/voice",
    { body: z.strictObject({ chatId: z.optional(id) }) },
    () => ({}),
  ),
];

function settingsOf(account: Account): object {
  const { preferences, billingSource, subscription } = account;
  const agents = ["zundra", "codex", "claude"].map((agent) => {
    const ready = !account.unqualified.has(agent);
    return { id: agent, signedIn: ready, available: ready, ready, nativeModels: [] };
  });
  return {
    preferences,
    models: modelCatalog.filter((model) => !account.unqualified.has(model.id)),
    agents,
    googleSubscription: { connected: subscription.isPaired, online: subscription.isOnline },
    billingSource,
    entitlements: entitlementsOf(account),
    codexInferenceAvailable: true,
    codexLoginAvailable: true,
    appVersion: "1.0.0",
  };
}

function entitlementsOf({ uid, credits, time }: Account): EntitlementSummary {
  return EntitlementSummary.parse({
    firebaseUid: uid,
    internalUid: `user_${uid}`,
    planId: "free",
    planName: "Free",
    subscriptionStatus: "none",
    status: "active",
    updatedAt: time.text(),
    credits: { balance: credits, buckets: { welcome: { balance: credits, totalGranted: 100 } } },
  });
}

/** Turns alone: no agent here reports its tokens. */
function usageOf({ chats, time }: Account, timeZone: string): UsageSummary {
  const turns = chats.list.all.flatMap(({ document }) => document.turns);
  const count = (wanted: string) => turns.filter(({ status }) => status === wanted).length;
  const totals: UsageAggregate = {
    sessions: chats.list.all.length,
    turns: turns.length,
    requests: turns.length,
    media: 0,
    completed: count("completed"),
    failed: count("failed"),
    cancelled: count("interrupted"),
    activeDays: new Set(turns.map(({ startedAt }) => startedAt.slice(0, 10))).size,
    tokenEvents: 0,
    unknownTokenEvents: 0,
    inputTokens: null,
    outputTokens: null,
    cachedInputTokens: null,
    cacheCreationTokens: null,
    reasoningTokens: null,
    totalTokens: null,
    tokensComplete: false,
  };
  const recordedAt = time.text();
  const day = recordedAt.slice(0, 10);
  return {
    range: { from: day, to: day, timeZone },
    totals,
    lifetime: totals,
    currentStreak: totals.activeDays,
    longestStreak: totals.activeDays,
    peakDay: null,
    availableYears: [Number(day.slice(0, 4))],
    calendar: [],
    byAgent: [],
    byProvider: [],
    coverage: [],
    recordedAt,
  };
}

/** A picture of one point. */
const pixel = "UklGRhoAAABXRUJQVlA4TA0AAAAvAAAAEAcQERGIiP4HAA==";

function vignetteOf(date: string): object {
  return {
    format: 2,
    date,
    themeId: "harbour",
    pillar: "places",
    title: "A harbour",
    caption: "Boats that have nowhere to go today.",
    glowTone: "teal",
    width: 1,
    height: 1,
    lightWebpB64: pixel,
    darkWebpB64: pixel,
  };
}
