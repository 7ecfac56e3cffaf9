import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { appVersion, HostApp } from "./host-app.ts";

test("a browser that was late with its windows rests for a start, and isn't asked again the second time", async () => {
  const profileFolder = mkdtempSync(join(tmpdir(), "host-app-"));
  onTestFinished(() => rmSync(profileFolder, { recursive: true }));
  const server = `${"a".repeat(32)}.localhost`;
  const memory = { server, installed: appVersion, storage: "host" };
  writeFileSync(join(profileFolder, "web-pages.json"), JSON.stringify(memory));

  const start = async (isLate: boolean) => {
    const app = await HostApp.open({ profileFolder, name: "Garden", isWanted: true });
    if (isLate) app?.late("1.0");
    app?.close();
    return app?.usable;
  };
  const starts = [await start(true), await start(false), await start(true), await start(false)];
  expect([...starts, await start(false)]).toEqual([true, false, true, false, false]);
});
