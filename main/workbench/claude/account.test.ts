import { mkdtempSync, readdirSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { ManualClock } from "../../../tests/doubles/manual-clock.ts";
import { ClaudeOwnAccount } from "./account.ts";
import { ClaudeInstallations } from "./installation.ts";
import { ClaudeLauncher } from "./launcher.ts";

const address = (port: string) => `https://claude.ai/oauth?redirect=${port}`;

/** An account whose tool does `login` when somebody signs in, and says `status` of them. */
async function open(login: string, status: object = { loggedIn: true, authMethod: "claude.ai" }) {
  const root = mkdtempSync(join(tmpdir(), "zundra-claude-account-"));
  const path = join(root, "claude");
  const models = [
    { value: "opus", displayName: "Opus", supportedEffortLevels: ["minimal", "low"] },
    { value: "haiku", supportsEffort: false, supportedEffortLevels: ["low"] },
    { value: " " },
  ];
  const answer = { subtype: "success", request_id: "zundra_initialize", response: { models } };
  writeFileSync(
    path,
    `#!${process.execPath}
    const args = process.argv.slice(2).join(" ");
    const open = (address) => require("child_process").execFileSync(process.env.BROWSER, [address]);
    if (args === "--version") console.log("2.1.316");
    else if (args === "auth status --json") { console.log('${JSON.stringify(status)}'); process.exitCode = 1; }
    else if (args.startsWith("auth login")) { ${login} }
    else console.log('${JSON.stringify({ type: "control_response", response: answer })}');`,
    { mode: 0o755 },
  );
  const installations = new ClaudeInstallations({
    runtime: join(root, "runtime"),
    included: () => undefined,
    managed: () => path,
    local: () => [],
  });
  const clock = new ManualClock();
  const launcher = new ClaudeLauncher({
    installations,
    isNative: true,
    service: async () => undefined,
  });
  const account = new ClaudeOwnAccount(launcher, clock);
  onTestFinished(async () => {
    await account.stop();
    rmSync(root, { recursive: true, force: true });
  });
  const { folders } = await launcher.open();
  return { account, clock, config: folders.config };
}

test("the browser gets the address that needs no code, and the account's models follow", async () => {
  const { account, config } = await open(
    `console.log("Visit ${address("code")} "); open("${address("port")}");`,
  );
  const onEnd = vi.fn<(succeeded: boolean) => void>();
  expect(await account.connect(onEnd)).toEqual({ authUrl: address("port") });
  await vi.waitFor(() => expect(onEnd).toHaveBeenCalledWith(true));
  expect(readdirSync(config)).toEqual([]);
  expect(await account.status()).toEqual({ signedIn: true, authMethod: "claude.ai" });
  expect(await account.models()).toEqual([
    {
      id: "opus",
      displayName: "Opus",
      description: "",
      supportedReasoningEfforts: [{ reasoningEffort: "low" }],
    },
    { id: "haiku", displayName: "haiku", description: "", supportedReasoningEfforts: [] },
  ]);
  expect(account.knownModels.map(({ id }) => id)).toContain("claude-opus-5-5");
});

test("an address that is only printed counts when the browser gets none", async () => {
  const { account, clock } = await open(
    `console.log("https://claude.ai.evil.test/ ${address("code")} "); setInterval(() => {}, 1000);`,
  );
  const onEnd = vi.fn<(succeeded: boolean) => void>();
  const connected = account.connect(onEnd);
  const passing = setInterval(() => void clock.pass(80), 5);
  expect(await connected).toEqual({ authUrl: address("code") });
  clearInterval(passing);
  await account.cancelConnection();
  expect(onEnd).not.toHaveBeenCalled();
});

test("a sign-in that leads nowhere says so", async () => {
  const { account } = await open(`process.exitCode = 3;`, { loggedIn: false });
  await expect(account.connect(() => {})).rejects.toThrow("(exit 3)");
  expect(await account.status()).toEqual({ signedIn: false });
  expect(await account.models()).toEqual([]);
});
