import { existsSync, mkdtempSync, rmSync } from "node:fs";
import { homedir, tmpdir } from "node:os";
import { basename, delimiter, join } from "node:path";
import { fileIdentity, isExecutable, runProbe } from "@zundra/gateway/executables";
import { BUNDLED_CODEX_VERSION } from "@zundra/gateway/compatibility";
import { settings } from "@zundra/protocol/settings";
import { isWithin } from "../../../files/inside.ts";
import { realPathOf } from "../../../files/real-path.ts";
import type { Installation, Origin } from "./installation.ts";
import { brewOrigin, isOwnFile, npmOrigin } from "./origins.ts";
import { targetOf, type UpdateTarget, type UpdateTargetId } from "./targets.ts";
import { versionOf } from "./versions.ts";

/** How one of the program's own engines stands. */
export interface EngineStatus {
  installed: boolean;
  version?: string | null | undefined;
  source?: string | null | undefined;
}

export interface InspectionOptions {
  /** Where the program itself is installed. */
  appRoot: string;
  codexEngine: () => EngineStatus;
  /** Nothing where this system has no build of it. */
  ownEngine: () => Promise<EngineStatus | undefined>;
  /** What a test has in place of the user's own. */
  home?: string;
  searchPath?: string;
  homebrewPrefixes?: readonly string[];
}

const usualFolders = ["/opt/homebrew/bin", "/usr/local/bin"];
const usualPrefixes = ["/opt/homebrew", "/usr/local"];
const probeMs = 15_000;

/** Finds out what is installed of each target, who has installed it, and its version. */
export class Inspection {
  readonly #options: InspectionOptions;
  readonly #home: string;

  constructor(options: InspectionOptions) {
    this.#options = options;
    this.#home = options.home ?? homedir();
  }

  /** Never fails. What can't be looked at says so in `problem`. */
  async inspect(id: UpdateTargetId, signal?: AbortSignal): Promise<Installation> {
    try {
      return await this.#inspect(id, signal);
    } catch {
      return {
        ...nothingFound(id),
        problem:
          "The installation could not be checked. Try again or open its official update instructions.",
      };
    }
  }

  async #inspect(id: UpdateTargetId, signal?: AbortSignal): Promise<Installation> {
    if (id === "bundled-codex") return this.#codexEngine();
    if (id === "bundled-antigravity") return this.#ownEngine();
    const target = targetOf(id);
    if (target.apps) return inspectApp(id, target.apps, signal);
    const launcher = this.#find(target.command ?? id);
    if (launcher === undefined) return nothingFound(id);
    const path = realPathOf(launcher) ?? launcher;
    const identity = fileIdentity(path);
    const version = await readVersion(path, signal);
    const origin = await this.#originOf(id, target, path, version, signal);
    return { id, path, launcher, identity, version, origin };
  }

  #codexEngine(): Installation {
    const { installed, version, source } = this.#options.codexEngine();
    const detail =
      source === "local" ? "Verified local executable" : "Prepared automatically in private cache";
    return {
      ...nothingFound("bundled-codex"),
      version: version ?? BUNDLED_CODEX_VERSION,
      origin: { source: "bundled", installed, detail },
    };
  }

  async #ownEngine(): Promise<Installation> {
    const status = await this.#options.ownEngine();
    const detail = {
      local: "Verified local executable",
      private: "Private runtime",
      bundled: "Included verified runtime",
    }[status?.source ?? ""];
    return {
      ...nothingFound("bundled-antigravity"),
      version: status?.version ?? null,
      origin: {
        source: "bundled",
        installed: status?.installed ?? false,
        ...(detail && { detail }),
      },
    };
  }

  /** The command that a shell would start, but for what lies in the program itself. */
  #find(command: string): string | undefined {
    const { searchPath, appRoot } = this.#options;
    const folders = (searchPath ?? process.env.PATH ?? "").split(delimiter).filter(Boolean);
    const usual = [
      join(this.#home, ".local", "bin"),
      ...(searchPath === undefined ? usualFolders : []),
    ];
    const isOwn = (folder: string) =>
      /[\\/]node_modules(?:[\\/]|$)/.test(folder) &&
      isOwnFile(realPathOf(folder) ?? folder, appRoot);
    return [...new Set([...folders, ...usual])]
      .filter((folder) => !isOwn(folder))
      .map((folder) => join(folder, command))
      .find(isExecutable);
  }

  /** Only what proves itself counts: it decides what may be run to update the tool. */
  async #originOf(
    id: UpdateTargetId,
    target: UpdateTarget,
    path: string,
    version: string | null,
    signal?: AbortSignal,
  ): Promise<Origin> {
    const { appRoot, homebrewPrefixes = usualPrefixes } = this.#options;
    if (isOwnFile(path, appRoot)) return { source: "bundled" };
    const managed = brewOrigin(path, target, homebrewPrefixes) ?? npmOrigin(path, target);
    if (managed) return managed;
    const packageRoot = version === null ? undefined : this.#nativeRoot(id, path, version);
    const { claudeTeamId, antigravityTeamId } = settings.agents;
    const team = id === "claude-code-cli" ? claudeTeamId : antigravityTeamId;
    if (packageRoot && (await isSignedBy(team, path, signal)))
      return { source: "native", packageRoot };
    return { source: "unknown" };
  }

  /** Where the publishers' own installers put their tools. */
  #nativeRoot(id: UpdateTargetId, path: string, version: string): string | undefined {
    const home = realPathOf(this.#home) ?? this.#home;
    const claude = join(home, ".local", "share", "claude");
    if (id === "claude-code-cli") {
      const isClaude = isWithin(join(claude, "versions"), path) && basename(path) === version;
      return isClaude ? claude : undefined;
    }
    const agy = join(home, ".local", "bin", "agy");
    return id === "antigravity-cli" && path === agy ? path : undefined;
  }
}

const nothingFound = (id: UpdateTargetId): Installation => ({
  id,
  path: null,
  launcher: null,
  identity: null,
  version: null,
  origin: { source: "unknown" },
});

async function inspectApp(
  id: UpdateTargetId,
  apps: readonly string[],
  signal?: AbortSignal,
): Promise<Installation> {
  const path = apps.find((folder) => existsSync(folder));
  if (path === undefined) return nothingFound(id);
  const description = join(path, "Contents", "Info.plist");
  const isDescribed = existsSync(description);
  const question = ["-c", "Print :CFBundleShortVersionString", description];
  const version =
    process.platform === "darwin" && isDescribed
      ? await answerOf("/usr/libexec/PlistBuddy", question, signal)
      : null;
  const identity = fileIdentity(isDescribed ? description : path);
  return {
    id,
    path,
    launcher: null,
    identity,
    version: versionOf(version),
    origin: { source: "desktop" },
  };
}

const readVersion = async (path: string, signal?: AbortSignal) =>
  versionOf(await answerOf(path, ["--version"], signal));

/** Nothing when a program fails, hangs or prints without end. */
async function answerOf(
  executable: string,
  args: readonly string[],
  signal?: AbortSignal,
): Promise<string | null> {
  const cwd = mkdtempSync(join(tmpdir(), "zundra-update-probe-"));
  try {
    return await runProbe(executable, args, { cwd, timeout: probeMs, signal });
  } catch {
    return null;
  } finally {
    rmSync(cwd, { recursive: true, force: true });
  }
}

/** Whether the publisher has signed it. Only macOS can tell. */
async function isSignedBy(team: string, path: string, signal?: AbortSignal): Promise<boolean> {
  if (process.platform !== "darwin") return true;
  const requirement = `=anchor apple generic and certificate leaf[subject.OU] = "${team}"`;
  const args = ["--verify", "--strict", "-R", requirement, path];
  return (await answerOf("/usr/bin/codesign", args, signal)) !== null;
}
