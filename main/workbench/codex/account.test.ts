import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { codexDouble } from "../../../tests/doubles/codex.ts";
import { CodexAccount } from "./account.ts";
import { CodexEngine } from "./engine.ts";

/** A tool that starts or ends on a busy machine takes its time. */
const patience = { timeout: 20_000 };

function openAccount() {
  const root = mkdtempSync(join(tmpdir(), "zundra-codex-"));
  const engine = new CodexEngine({
    line: "codex",
    root,
    findBinary: async () => codexDouble,
    isBusy: () => false,
  });
  onTestFinished(async () => {
    await engine.stop();
    rmSync(root, { recursive: true, force: true });
  });
  const results: (string | undefined)[] = [];
  const account = new CodexAccount({ engine, onChange: (result) => results.push(result) });
  return { engine, account, results };
}

test("whoever signs in finds the account's models, without asking anew each time", async () => {
  const { engine, account, results } = openAccount();
  expect(await account.status()).toBe(false);
  expect(engine.rpc.running).toBe(false);
  expect(await account.models()).toEqual([]);

  const { authUrl } = await account.connect();
  expect(authUrl).toMatch(/^https:/);
  engine.request("double/sign-in").catch(() => {});
  await vi.waitFor(() => expect(results).toEqual(["succeeded", undefined]), patience);
  expect(account.isSignedIn).toBe(true);
  const models = await account.models();
  expect(models.map(({ id }) => id)).toEqual(["gpt-double", "gpt-double-mini"]);
  expect(await account.models()).toBe(models);
  expect(await account.models(true)).not.toBe(models);
});

test("a sign-in that is given up says nothing more, and one whose tool dies has failed", async () => {
  const { engine, account, results } = openAccount();
  await account.connect();
  await account.cancelConnection();
  expect(results).toEqual([undefined]);

  await account.connect();
  engine.request("double/exit").catch(() => {});
  await vi.waitFor(() => expect(results).toEqual([undefined, "failed"]), patience);
});
