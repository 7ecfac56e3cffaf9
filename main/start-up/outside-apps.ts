import { readFileSync } from "node:fs";
import { join } from "node:path";
import { createClaudeGateway } from "@zundra/gateway/claude-gateway";
import { gatewayDistPath } from "@zundra/gateway/home";
import { createOpenAIProviderGateway } from "@zundra/gateway/openai-gateway";
import { SessionLease } from "@zundra/gateway/session-lease";
import { createAdapters } from "@zundra/gateway/surfaces/adapters";
import { findDesktopApp } from "@zundra/gateway/surfaces/desktop-apps";
import { inspectSurface } from "@zundra/gateway/surfaces/inspect";
import { t } from "@zundra/localization/strings";
import type { IdentityState } from "@zundra/protocol/records/identity";
import { readableText } from "@zundra/protocol/user-error";
import type { Billing } from "../billing/billing.ts";
import {
  type GatewayUsageOptions,
  recordExternalGatewayUsage,
} from "../outside-apps/gateway-usage.ts";
import { CodexDaemon } from "../outside-apps/codex-daemon.ts";
import { Guardian } from "../outside-apps/guardian.ts";
import { type GatewayPorts, LocalGateways } from "../outside-apps/local-gateways.ts";
import { OutsideApps } from "../outside-apps/outside-apps.ts";
import type { HandlersOf } from "../page-api/handlers.ts";
import { capabilities } from "../preferences/capabilities.ts";
import type { PreferenceStore } from "../preferences/preference-store.ts";
import type { ProgramLife } from "../program-life.ts";
import { codexModelCatalog } from "../workbench/codex/config.ts";

const planIsNoHelp =
  "External Codex and Claude integrations require a Gemini API key or Zundra credits. Google AI subscription applies only to the Zundra agent.";

export interface OutsideAppsStart {
  home: string;
  life: ProgramLife;
  preferences: Pick<PreferenceStore, "current">;
  /** Answers in the place of the Gemini API. */
  geminiAddress: string | undefined;
  /** Where the gateways listen in the place of their fixed ports. */
  gatewayPorts: GatewayPorts | undefined;
  /** What is made later: asked only once the program has started. */
  later: () => {
    billing: Billing;
    identity: { getState: () => IdentityState };
    isBeingUpdated: (id: string) => boolean;
    /** The user's AI plan with Google can pay for our own agent, and for no other. */
    hasGoogleAccount: () => boolean;
  } & Pick<GatewayUsageOptions, "record" | "onRecorded">;
}

/** Makes what points the agents' own apps at the program, and gives them their settings back. */
export function openOutsideApps(options: OutsideAppsStart) {
  const { home, life } = options;
  const journal = join(home, "session.json");
  const lease = new SessionLease(journal);
  const gateways = openGateways(options);
  const guardian = new Guardian(journal);
  const apps = new OutsideApps({
    adapters: createAdapters({ lease, codexModelCatalog: readCodexModels }),
    lease,
    gateways,
    guardian,
    codexDaemon: new CodexDaemon({
      guardian,
      lease,
      findCodexBinary: () => findDesktopApp("codex-app")?.engine,
    }),
    inspect: inspectSurface,
    isBeingUpdated: (id) => options.later().isBeingUpdated(id),
  });
  const restoreAll = () => apps.restoreAll();
  const running = () => ({ running: gateways.isRunning, port: gateways.ports.codex });
  const surfaces: HandlersOf<"surfaces"> = {
    "surfaces:status": () => apps.statuses(),
    "surface:apply": (_page, id) => life.serialize(() => apps.apply(id)),
    async "surface:restore"(_page, id) {
      await life.serialize(() => apps.restoreSurface(id));
      return true as const;
    },
  };
  const gateway: HandlersOf<"gateway"> = {
    "gateway:status": () => ({ ...running(), claudePort: gateways.ports.claude }),
    async "gateway:start"() {
      await life.serialize(() => gateways.start());
      return running();
    },
    async "gateway:stop"() {
      await life.serialize(restoreAll);
      return running();
    },
  };
  return {
    restoreAll,
    /** Gives one app its own settings back, if it is connected. */
    async release(id: string) {
      if (apps.active.has(id)) await apps.restoreSurface(id);
    },
    /** Mends what a run has left that was killed; gives why it can't. */
    recover: () => messageOfFailure(lease.recoverIfStale()),
    workEnds: { key: restoreAll, account: restoreAll, signOut: restoreAll },
    services: [{ stop: restoreAll }],
    operations: [surfaces, gateway],
  };
}

/** What they ask for counts at each request: a new key or preference needs no new start. */
function openGateways(options: OutsideAppsStart): LocalGateways {
  const { preferences, geminiAddress, gatewayPorts, later } = options;
  const record = recordExternalGatewayUsage({
    record: (use) => later().record(use),
    billing: () => later().billing.apiBillingSource(),
    onRecorded: () => later().onRecorded(),
  });
  const common = {
    apiKey: () => later().billing.readKey() ?? "",
    refreshKey: () => later().billing.refreshKey(),
    geminiBaseUrl: () => later().billing.readGeminiBaseUrl() ?? geminiAddress,
  };
  return new LocalGateways({
    ports: gatewayPorts,
    checkPayer() {
      const { billing, identity, hasGoogleAccount } = later();
      const isSpent = !billing.isCustomKeyPrioritized() && !billing.hasCloudCreditsAvailable();
      const refuse = (reason: string) => {
        throw new Error(hasGoogleAccount() ? planIsNoHelp : t(reason));
      };
      if (identity.getState().entitlements && isSpent) refuse("error.creditsExhausted");
      if (billing.readKey() === null) refuse("error.keyRequired");
    },
    createClaude: (localToken) =>
      createClaudeGateway({
        ...common,
        localToken,
        getCapabilities: () => capabilities(preferences.current),
        onUsage: (event) => void record("claude", event),
      }),
    createCodex: (localToken) =>
      createOpenAIProviderGateway({
        ...common,
        localToken,
        getCapabilities: () => ({ ...capabilities(preferences.current), imageProvider: "codex" }),
        onUsage: (event) => void record("codex", event),
      }),
  });
}

function readCodexModels(): string {
  const path = join(gatewayDistPath, "../resources/codex-model-template.json");
  return JSON.stringify(codexModelCatalog(JSON.parse(readFileSync(path, "utf8"))));
}

async function messageOfFailure(work: Promise<unknown>): Promise<string | undefined> {
  try {
    await work;
    return undefined;
  } catch (error) {
    return readableText(error instanceof Error ? error.message : String(error), t);
  }
}
