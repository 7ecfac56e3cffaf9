import { join } from "node:path";
import {
  EntitlementService,
  FileEntitlementBackend,
  FirestoreRestBackend,
} from "@zundra/gateway/entitlements";
import { settings } from "@zundra/protocol/settings";
import { createZundraCloudServer } from "../../services/workspace/cloud-server.ts";
import { Billing } from "../billing/billing.ts";
import { CloudOrigins } from "../billing/cloud-origins.ts";
import { EntitlementSync } from "../billing/entitlement-sync.ts";
import { GeminiKey } from "../billing/gemini-key.ts";
import { LocalCredentials } from "../billing/local-credentials.ts";
import { inBackground } from "../in-background.ts";
import type { PreferenceStore } from "../preferences/preference-store.ts";
import type { RunningService } from "../shut-down/shutdown-services.ts";
import type { DesktopIdentity } from "../workbench/accounts/desktop-identity.ts";
import type { ProgramEnvironment } from "./environment.ts";
import { close, listen } from "./loopback-server.ts";

export interface BillingStart {
  home: string;
  environment: ProgramEnvironment;
  identity: DesktopIdentity;
  preferences: PreferenceStore;
  keyChanged: () => void;
}

/** Makes what decides who pays, and the local cloud server where no other service is named. */
export async function openBilling(options: BillingStart) {
  const { home, environment, identity, preferences } = options;
  const { serverKey } = environment;
  const key = new GeminiKey({
    credentials: new LocalCredentials(home),
    enable: () => preferences.applyPreferencePatch({ customKeyEnabled: true }),
    changed: options.keyChanged,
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
  const sync = new EntitlementSync({ identity, cloud, local: entitlements });
  const services: RunningService[] = [{ stop: () => sync.stop() }];

  if (environment.cloudUrl === undefined) {
    const server = createZundraCloudServer({
      readKey: () => serverKey ?? key.current,
      verifyIdToken: (token) => verifyIdToken(identity, token),
      entitlements,
      entitlementsUpdated: (summary) => identity.setEntitlements(summary),
    });
    // `cloud.local` gets its address when it passes Gemini calls on. Until then they go to Google directly.
    await listen(server);
    services.push({ stop: () => close(server), resume: () => listen(server) });
  }
  const billing = new Billing({
    identity,
    preferences: () => preferences.current,
    ownKey: () => key.current,
    serverKey,
    cloud,
  });
  return { key, billing, sync, services };
}

/** The account's own token may have expired on its way here: then the account's newest one counts. */
async function verifyIdToken(identity: DesktopIdentity, token: string): Promise<{ uid: string }> {
  try {
    return (await identity.verifyToken(token)).user;
  } catch (error) {
    if (!identity.hasActiveSession || token !== identity.getIdToken()) throw error;
    await identity.requireSignedIn();
    const renewed = identity.getIdToken();
    if (renewed === null) throw error;
    return (await identity.verifyToken(renewed)).user;
  }
}
