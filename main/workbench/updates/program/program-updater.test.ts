import { createHash } from "node:crypto";
import { EventEmitter } from "node:events";
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { FeedEvent, FeedUpdater, InstallerUpdater } from "@zundra/shell/system-updater";
import { expect, onTestFinished, test, vi } from "vitest";
import { ManualClock } from "../../../../tests/doubles/manual-clock.ts";
import { ProgramUpdater } from "./program-updater.ts";
import { releaseChannel } from "./release-channel.ts";
import { verifyWindowsArtifact } from "./windows-signature.ts";
import { WindowsUpdater } from "./windows-updater.ts";

const teamId = "ABCDE12345";
const channel = releaseChannel({ version: 1, feedURL: "https://feed.test/mac", teamId });

function updaterWith(options: { signedTeam?: string; packaged?: boolean } = {}) {
  const steps: string[] = [];
  const backend = Object.assign(new EventEmitter<Record<FeedEvent, []>>(), {
    setFeedURL: ({ url }: { url: string }) => void steps.push(url),
    checkForUpdates: () => void steps.push("check"),
    quitAndInstall: () => void steps.push("install"),
  } satisfies Partial<FeedUpdater>);
  const clock = new ManualClock();
  const state = { isBusy: false, refuses: false };
  const updater = new ProgramUpdater(backend, {
    channel,
    packaged: true,
    platform: "darwin",
    windowsFingerprint: null,
    signedTeam: teamId,
    isBusy: () => state.isBusy,
    async quitTo(install) {
      if (state.refuses) throw new Error("A service goes on.");
      steps.push("quit");
      install();
    },
    changed: () => {},
    clock,
    ...options,
  });
  return { updater, backend, clock, state, steps };
}

test("a newer version is installed once nothing is at work", async () => {
  const { updater, backend, clock, state, steps } = updaterWith();
  updater.setAutomatic(true);
  backend.emit("update-not-available");
  state.isBusy = true;
  await clock.pass(4 * 3_600_000);
  expect(() => updater.check()).toThrow("Finish running tasks");
  state.isBusy = false;
  await clock.pass(4 * 3_600_000);
  expect(steps.splice(0)).toEqual(["https://feed.test/mac", "check", "check"]);
  backend.emit("update-available");
  await expect(updater.install()).rejects.toThrow("Finish current activity");
  backend.emit("update-downloaded");
  expect(updater.check()).toEqual({ phase: "ready", blocked: false });
  await updater.install();
  expect(steps).toEqual(["quit", "install"]);
});

test("a program that can't be ended goes on, and says so", async () => {
  const { updater, backend, state, steps } = updaterWith();
  backend.emit("update-downloaded");
  state.refuses = true;
  await expect(updater.install()).rejects.toThrow("did not complete");
  expect(updater.status()).toMatchObject({ phase: "failed", blocked: false });
  expect(steps).not.toContain("install");
});

test.each([{ packaged: false }, { signedTeam: "OTHER12345" }])(
  "a program that isn't wholly its maker's (%j) is never replaced",
  (options) => {
    const { updater, steps } = updaterWith(options);
    expect(updater.check()).toMatchObject({ phase: "unavailable", blocked: false });
    expect(steps).toEqual([]);
  },
);

const windows = {
  publisher: "Us",
  certificates: ["a".repeat(64)],
  feedURL: "https://releases.test/desktop/win32-x64/",
};

test.each([
  [{ teamId: "ABCDE1234" }, "Invalid release channel."],
  [{ feedURL: "http://feed.test/" }, "public HTTPS feed"],
  [{ feedURL: "https://feed.test/?key=1" }, "public HTTPS feed"],
  [{ windows: { ...windows, certificates: ["A".repeat(64)] } }, "Invalid Windows release trust"],
  [
    { windows: { ...windows, feedURL: "https://elsewhere.test/" } },
    "Invalid Windows release trust",
  ],
])("a release channel with %j is refused", (fields, reason) => {
  expect(() => releaseChannel({ version: 1, feedURL: null, teamId: null, ...fields })).toThrow(
    reason,
  );
});

/** An installer on the disk, and its digest. */
function newInstaller() {
  const folder = mkdtempSync(join(tmpdir(), "zundra-installer-"));
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }));
  const path = join(folder, "setup.exe");
  writeFileSync(path, "installer");
  return { path, sha512: createHash("sha512").update("installer").digest("base64") };
}

test("an installer must be the promised one, and signed by its publisher", async () => {
  const { path, sha512 } = newInstaller();
  const [ours = ""] = windows.certificates;
  const verify = (digest: string, signer: () => Promise<string | null>) =>
    verifyWindowsArtifact(path, digest, windows.certificates, signer);
  await verify(sha512, async () => ours);
  await expect(verify(sha512, async () => null)).rejects.toThrow("publisher rejected");
  await expect(verify(`${"A".repeat(86)}==`, async () => ours)).rejects.toThrow("checksum");
  const exchanged = async () => {
    writeFileSync(path, "something else");
    return ours;
  };
  await expect(verify(sha512, exchanged)).rejects.toThrow("changed after verification");
});

test.each([
  ["setup.exe", "update-downloaded"],
  ["https://elsewhere.test/setup.exe", "error"],
  ["../setup.exe", "error"],
])("an installer at %s ends in %s", async (url, outcome) => {
  const { path, sha512 } = newInstaller();
  const installer = Object.assign(new EventEmitter(), {
    setFeedURL: () => {},
    checkForUpdates: async () => ({
      isUpdateAvailable: true,
      updateInfo: { files: [{ url, sha512 }, { url: "notes.txt" }] },
    }),
    downloadUpdate: async () => [path],
  }) as unknown as InstallerUpdater;
  const updater = new WindowsUpdater(installer, windows, async () => "a".repeat(64));
  const heard = vi.fn<() => void>();
  updater.on("error", () => {});
  updater.on(outcome as "error", heard);
  updater.checkForUpdates();
  await vi.waitFor(() => expect(heard).toHaveBeenCalled());
});
