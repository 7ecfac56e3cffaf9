import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test } from "vitest";
import { fakeShell } from "../../tests/doubles/desktop-shell.ts";
import { PreferenceStore } from "../preferences/preference-store.ts";
import { ProgramLife } from "../program-life.ts";
import { shutdownServices } from "../shut-down/shutdown-services.ts";
import { signInAs } from "../workbench/accounts/testing/local-accounts.ts";
import { openAccounts } from "./accounts.ts";
import { openBilling } from "./billing.ts";
import { EndsOfWork } from "./ends-of-work.ts";

test("after a quit that failed, accounts answer again", async () => {
  const home = mkdtempSync(join(tmpdir(), "zundra-resuming-"));
  const { shell, done } = fakeShell();
  const life = new ProgramLife();
  const preferences = new PreferenceStore(join(home, "preferences.json"), () => {});
  const common = { home, life, preferences, ends: new EndsOfWork() };
  const accounts = await openAccounts({
    ...common,
    shell,
    builtFolder: home,
    activate: () => {},
    syncAccountEntitlements: async () => {},
  });
  const { identity } = accounts;
  const payment = openBilling({
    ...common,
    environment: {
      cloudUrl: undefined,
      serverKey: "AIza",
      rendererUrl: undefined,
      certification: true,
      priceMultiplier: 1,
      testAddresses: {},
    },
    identity,
    keyChanged: () => {},
  });
  const services = [accounts.service, ...payment.services];
  try {
    await signInAs("Ada", { identity, opened: done.openedAddresses, activated: () => 0 });
    const refusing = { stop: () => Promise.reject(new Error("no")) };
    await expect(shutdownServices([...services, refusing])).rejects.toThrow("no");

    expect(await identity.refreshIdToken(true)).toBeTypeOf("string");
    await payment.sync.syncAccountEntitlements();
    const { user, entitlements } = identity.getState();
    expect(entitlements).toMatchObject({ firebaseUid: user?.uid, credits: { balance: 10_000 } });
    // Only our own server knows the key that the environment brought along.
    const { billing } = payment;
    expect(billing.readKey()).toBe(identity.getIdToken());
    const health = await fetch(String(billing.readGeminiBaseUrl()).replace("/v1", "/health"));
    expect(await health.json()).toEqual({ geminiApiKeyConfigured: true });
    await shutdownServices(services);
    await shutdownServices(services);
  } finally {
    await accounts.closeProject();
    rmSync(home, { recursive: true });
  }
});
