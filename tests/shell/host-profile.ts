import { cpSync, existsSync, mkdirSync, readFileSync, renameSync, rmSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { fileURLToPath } from "node:url";
import type { DesktopShell } from "@zundra/shell/desktop-shell";
import { appVersion } from "@zundra/shell/host/host-app";

const cacheName = `../../node_modules/.cache/host-profile-${appVersion}`;
const cache = fileURLToPath(new URL(cacheName, import.meta.url));
const lock = `${cache}.being-made`;

type Start = (profileFolder: string) => Promise<{ shell: DesktopShell; stop: () => Promise<void> }>;

function isInstalled(profileFolder: string): boolean {
  const file = join(profileFolder, "web-pages.json");
  if (!existsSync(file)) return false;
  const { installed, refusedBy } = JSON.parse(readFileSync(file, "utf8"));
  if (refusedBy) throw new Error(`${refusedBy} doesn’t take the app.`);
  return installed !== undefined;
}

/**
 * Gives `profileFolder` what a browser has after its first start: windows that can hold pages of the web. The
 * browser takes seconds for it, so that is done once, and then copied.
 */
export async function copyHostProfile(profileFolder: string, start: Start): Promise<void> {
  while (!existsSync(cache)) {
    try {
      mkdirSync(join(cache, ".."), { recursive: true });
      mkdirSync(lock);
    } catch {
      // Another test is at it.
      await sleep(100);
      continue;
    }
    const made = join(lock, "profile");
    mkdirSync(made);
    try {
      const { shell, stop } = await start(made);
      const window = await shell.windows.create({});
      while (!isInstalled(made)) await sleep(50);
      window.destroy();
      await stop();
      renameSync(made, cache);
    } finally {
      rmSync(lock, { recursive: true, force: true });
    }
  }
  cpSync(cache, profileFolder, { recursive: true, verbatimSymlinks: true });
}
