import { EventEmitter } from "node:events";
import { chmodSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { AppUpdateStatus } from "@zundra/protocol/records/updates";
import type { FeedUpdater } from "@zundra/shell/system-updater";
import { beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { OpenWindows } from "../open-windows.ts";
import { signingTeam } from "../workbench/updates/program/mac-signature.ts";
import { openProgramUpdates } from "./program-updates.ts";

const teamId = "ABCDE12345";
let folder: string;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "zundra-updates-"));
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }));
});

/** An installed program on a Mac, whose system takes newer versions from a feed. */
function openOnMac(channel: string, signedTeam = teamId) {
  writeFileSync(join(folder, "release-channel.json"), channel);
  const checkForUpdates = vi.fn<() => void>();
  const feed = Object.assign(new EventEmitter(), { setFeedURL: () => {}, checkForUpdates });
  const state = { isAutomatic: true };
  const windows = new OpenWindows();
  const told = vi.spyOn(windows, "broadcast");
  const room = openProgramUpdates({
    shell: {
      application: { packaged: true, resourcesFolder: folder },
      updater: { feed: feed as unknown as FeedUpdater },
    } as unknown as Parameters<typeof openProgramUpdates>[0]["shell"],
    windows,
    isBusy: () => false,
    isAutomatic: () => state.isAutomatic,
    quitTo: async () => {},
    signers: { team: async () => signedTeam, certificate: async () => null },
  });
  onTestFinished(() => room.service.stop());
  return { room, feed, told, state, checkForUpdates };
}

const channel = JSON.stringify({ version: 1, feedURL: "https://feed.test/mac", teamId });

test("an installed program looks for newer versions by itself while the user wants it", async () => {
  const { room, feed, told, state, checkForUpdates } = openOnMac(channel);
  await vi.waitFor(() => expect(checkForUpdates).toHaveBeenCalledOnce());
  feed.emit("update-not-available");
  expect(told).toHaveBeenLastCalledWith("app-updates:changed", { phase: "idle", blocked: false });
  room.followPreferences();
  expect(checkForUpdates).toHaveBeenCalledOnce();
  state.isAutomatic = false;
  room.followPreferences();
  state.isAutomatic = true;
  room.followPreferences();
  expect(checkForUpdates).toHaveBeenCalledTimes(2);
});

test.each([
  ["a damaged channel", "{", teamId],
  ["another maker's signature", channel, "OTHER12345"],
])("with %s no newer version ever comes", async (_name, text, signedTeam) => {
  vi.spyOn(console, "error").mockReturnValue();
  onTestFinished(() => void vi.restoreAllMocks());
  const { told, checkForUpdates } = openOnMac(text, signedTeam);
  await vi.waitFor(() => expect(told).toHaveBeenCalled());
  const status = expect.objectContaining({ phase: "unavailable" }) as AppUpdateStatus;
  expect(told).toHaveBeenLastCalledWith("app-updates:changed", status);
  expect(checkForUpdates).not.toHaveBeenCalled();
});

test.each([
  ["Developer ID Application: Us", "0", teamId],
  ["Developer ID Application: Us", "1", null],
  ["Apple Development: Us", "0", null],
])("who signed as %s, verified with status %s, is team %s", async (authority, status, team) => {
  const codesign = join(folder, "codesign");
  writeFileSync(
    codesign,
    `#!/bin/sh
[ "$1 $2 $3" = "--verify --deep --strict" ] && exit ${status}
echo "Authority=${authority}\nTeamIdentifier=${teamId}" >&2
`,
  );
  chmodSync(codesign, 0o755);
  expect(await signingTeam("/Applications/Us.app", codesign)).toBe(team);
});
