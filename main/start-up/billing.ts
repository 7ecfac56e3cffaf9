import { join } from "node:path";
import {
  EntitlementService,
  FileEntitlementBackend,
  FirestoreRestBackend,
} from "@zundra/gateway/entitlements";
import { checkGeminiApiKey } from "@zundra/gateway/key-check";
import { GeminiModels } from "@zundra/gateway/model-list";
import { settings } from "@zundra/protocol/settings";
import { Billing } from "../billing/billing.ts";
import { CloudOrigins } from "../billing/cloud-origins.ts";
import { EntitlementSync } from "../billing/entitlement-sync.ts";
import { GeminiKey } from "../billing/gemini-key.ts";
import { localCloud } from "../billing/local-cloud.ts";
import { LocalCredentials } from "../billing/local-credentials.ts";
import { inBackground } from "../in-background.ts";
import { keyOperations } from "../page-api/key-operations.ts";
import type { PreferenceStore } from "../preferences/preference-store.ts";
import type { ProgramLife } from "../program-life.ts";
import type { RunningService } from "../shut-down/shutdown-services.ts";
import type { DesktopIdentity } from "../workbench/accounts/desktop-identity.ts";
import type { EndsOfWork } from "./ends-of-work.ts";
import type { ProgramEnvironment } from "./environment.ts";

export interface BillingStart {
  home: string;
  environment: ProgramEnvironment;
  life: ProgramLife;
  identity: DesktopIdentity;
  preferences: PreferenceStore;
  ends: Pick<EndsOfWork, "endKeyWork">;
  keyChanged: () => void;
}

/** Makes what decides who pays, and with which key. */
export function openBilling(options: BillingStart) {
  const { home, environment, life, identity, preferences, ends, keyChanged } = options;
  const { serverKey } = environment;
  const key = new GeminiKey({
    credentials: new LocalCredentials(home),
    enable: () => preferences.applyPreferencePatch({ customKeyEnabled: true }),
    changed: keyChanged,
  });
  const cloud = new CloudOrigins({
    settings: settings.cloud,
    override: environment.cloudUrl,
    hasKey: () => (serverKey ?? key.current) !== null,
  });
  inBackground(cloud.probeRemoteCloudHealth());

  const file = new FileEntitlementBackend(join(home, "cloud-entitlements.json"));
  const entitlements = new EntitlementService(
    new FirestoreRestBackend(settings.cloud.databaseProject, fetch, file),
    { welcomeCredits: 10_000, welcomeDays: 30, priceMultiplier: environment.priceMultiplier },
  );
  const billing = new Billing({
    identity,
    preferences: () => preferences.current,
    ownKey: () => key.current,
    serverKey,
    cloud,
  });
  const geminiModels = new GeminiModels({
    readKey: () => billing.readKey(),
    refreshKey: () => billing.refreshKey(),
    baseUrl: () => billing.readGeminiBaseUrl() ?? environment.testAddresses.gemini,
  });
  const sync = new EntitlementSync({
    identity,
    cloud,
    local: entitlements,
    canSpendCredits: () => billing.canSpendCredits,
  });
  const services: RunningService[] = [{ stop: () => sync.stop() }];
  if (serverKey !== null && environment.cloudUrl === undefined) {
    const geminiOrigin = environment.testAddresses.gemini ?? settings.google.apiOrigin;
    const near = localCloud({ serverKey, geminiOrigin, identity, entitlements, cloud });
    inBackground(near.start());
    services.push(near);
  }
  const operations = [
    keyOperations({
      key,
      life,
      stopKeyUsers: ends.endKeyWork,
      check: (text) => checkGeminiApiKey(text, fetch, environment.testAddresses.gemini),
    }),
  ];
  return { key, billing, geminiModels, cloud, sync, services, operations };
}
