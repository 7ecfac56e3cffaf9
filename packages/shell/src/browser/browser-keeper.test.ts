import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import { PageFiles } from "../page/page-files.ts";
import { PageServer } from "../page/page-server.ts";
import { BrowserKeeper } from "./browser-keeper.ts";

const ignore = () => {};

test.runIf(process.platform === "linux")("a browser that never answers is given up", async () => {
  vi.stubEnv("DISPLAY", ":0");
  const folder = mkdtempSync(join(tmpdir(), "browser-keeper-"));
  const file = join(folder, "silent-browser");
  writeFileSync(file, "#!/bin/sh\nexec sleep 100\n", { mode: 0o700 });
  const files = new PageFiles({});
  const server = new PageServer({ files, name: "Test", onBlockingCall: async () => "" });
  const keeper = new BrowserKeeper(
    (profileFolder) => ({
      file,
      profileFolder,
      name: "Test",
      languages: ["en"],
      server,
      onCompanion: ignore,
    }),
    { quitByUser: ignore, crashed: ignore, restarted: ignore, lost: ignore },
  );
  const started = keeper.start(join(folder, "profile"));
  await Promise.all([expect(started).rejects.toThrow("The browser did not start."), keeper.stop()]);
  vi.unstubAllEnvs();
  rmSync(folder, { recursive: true });
});
