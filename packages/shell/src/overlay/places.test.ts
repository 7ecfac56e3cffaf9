import { mkdir, mkdtemp, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import { findUserFolders } from "../system/user-folders.ts";
import { findPlaces } from "./places.ts";

test("a folder that OneDrive has taken over is found there", async () => {
  const home = await mkdtemp(join(tmpdir(), "places-"));
  const cloud = join(home, "OneDrive");
  for (const path of ["Documents", "OneDrive/Desktop", "OneDrive/Documents"]) {
    await mkdir(join(home, path), { recursive: true });
  }
  expect(findUserFolders(home, { OneDrive: cloud, XDG_CONFIG_HOME: home })).toEqual({
    desktop: join(cloud, "Desktop"),
    documents: join(home, "Documents"),
    downloads: join(home, "Downloads"),
  });
  await rm(home, { recursive: true });
});

test.runIf(process.platform === "linux")(
  "places have the names of the user's desktop",
  async () => {
    const home = await mkdtemp(join(tmpdir(), "places-"));
    vi.stubEnv("XDG_CONFIG_HOME", home);
    await mkdir(join(home, "Dokumente"));
    await mkdir(join(home, "Downloads"));
    const lines = ['XDG_DESKTOP_DIR="$HOME/"', "# comment", 'XDG_DOCUMENTS_DIR="$HOME/Dokumente"'];
    await writeFile(join(home, "user-dirs.dirs"), lines.join("\n"));
    expect(await findPlaces(home)).toEqual([
      { label: "home", path: home },
      { label: "documents", path: join(home, "Dokumente") },
      { label: "downloads", path: join(home, "Downloads") },
      { label: "computer", path: "/" },
    ]);
    vi.unstubAllEnvs();
    await rm(home, { recursive: true });
  },
);
