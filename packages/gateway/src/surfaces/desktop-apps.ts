import { existsSync, readFileSync } from "node:fs";
import { homedir } from "node:os";
import { join } from "node:path";

export interface DesktopApp {
  /** Null when the app doesn't tell. */
  version: string | null;
  build: string | null;
  /** The agent tool that it brings along. */
  engine?: string;
}

/** By the ids of the apps; the first that is there counts. */
const names: Readonly<Record<string, readonly string[]>> = {
  "claude-app": ["Claude"],
  "codex-app": ["ChatGPT", "Codex"],
};

/** A desktop app of an agent's maker on this computer. Only those of macOS can be connected. */
export function findDesktopApp(
  id: string,
  platform: NodeJS.Platform = process.platform,
): DesktopApp | undefined {
  if (platform !== "darwin") return undefined;
  const places = ["/Applications", join(homedir(), "Applications")];
  for (const name of names[id] ?? []) {
    for (const place of places) {
      const contents = join(place, `${name}.app`, "Contents");
      const engine = join(contents, "Resources", "codex");
      if (id === "codex-app" ? existsSync(engine) : existsSync(contents)) {
        return {
          ...versionsIn(join(contents, "Info.plist")),
          ...(id === "codex-app" && { engine }),
        };
      }
    }
  }
  return undefined;
}

function versionsIn(path: string): Pick<DesktopApp, "version" | "build"> {
  const text = existsSync(path) ? readFileSync(path, "utf8") : "";
  const valueOf = (key: string) =>
    new RegExp(`<key>${key}</key>\\s*<string>([^<]*)</string>`).exec(text)?.[1] ?? null;
  return { version: valueOf("CFBundleShortVersionString"), build: valueOf("CFBundleVersion") };
}
