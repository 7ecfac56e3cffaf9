import { mkdir, mkdtemp, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import { findPlaces } from "./places.ts";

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
