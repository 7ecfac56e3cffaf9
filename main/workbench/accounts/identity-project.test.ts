import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { settings, testSettings } from "@zundra/protocol/settings";
import { programFolder } from "@zundra/system/program-folder";
import { expect, test } from "vitest";
import { openIdentityProject } from "./identity-project.ts";

test("accounts are this computer's own until an identity project is configured", async () => {
  const home = mkdtempSync(join(tmpdir(), "project-"));
  const folders = { home, pageFolder: home, resourcesFolder: join(programFolder, "resources") };
  const own = await openIdentityProject({ ...folders, settings });
  const { keySetAddress } = own.settings.identity;
  expect((await fetch(keySetAddress)).status).toBe(200);
  await own.close();
  await expect(fetch(keySetAddress)).rejects.toThrow("fetch failed");

  const configured = await openIdentityProject({ ...folders, settings: testSettings });
  expect(configured.settings).toBe(testSettings);
  expect(configured.configPath).toBe(join(folders.resourcesFolder, "account-auth.json"));
  rmSync(home, { recursive: true });
});
