import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test } from "vitest";
import { fakeShell } from "../../tests/doubles/desktop-shell.ts";
import { PreferenceStore } from "../preferences/preference-store.ts";
import { shutdownServices } from "../shut-down/shutdown-services.ts";
import { signInAs } from "../workbench/accounts/testing/local-accounts.ts";
import { openAccounts } from "./accounts.ts";
import { openBilling } from "./billing.ts";

test("after a quit that failed, accounts and the local cloud server answer again", async () => {
  const home = mkdtempSync(join(tmpdir(), "zundra-resuming-"));
  const { shell, done } = fakeShell();
  const accounts = await openAccounts({ shell, home, builtFolder: home, activate: () => {} });
  const { identity } = accounts;
  const payment = await openBilling({
    home,
    environment: {
      cloudUrl: undefined,
      serverKey: "AIza",
      rendererUrl: undefined,
      certification: true,
      priceMultiplier: 1,
    },
    identity,
    preferences: new PreferenceStore(join(home, "preferences.json")),
    keyChanged: () => {},
  });
  const services = [accounts.service, ...payment.services];
  try {
    await signInAs("Ada", { identity, opened: done.openedAddresses, activated: () => 0 });
    const refusing = { stop: () => Promise.reject(new Error("no")) };
    await expect(shutdownServices([...services, refusing])).rejects.toThrow("no");

    const token = await identity.refreshIdToken(true);
    const answer = await fetch(`${payment.billing.readGeminiBaseUrl()}/account/sync`, {
      method: "POST",
      headers: { Authorization: `Bearer ${token}` },
    });
    const firebaseUid = identity.getState().user?.uid;
    expect(await answer.json()).toMatchObject({ entitlements: { firebaseUid } });
    await shutdownServices(services);
    await shutdownServices(services);
  } finally {
    await accounts.closeProject();
    rmSync(home, { recursive: true });
  }
});
