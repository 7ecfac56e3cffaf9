import { existsSync, lstatSync, readFileSync } from "node:fs";
import { dirname, join, resolve } from "node:path";
import { gatewayDistPath } from "@zundra/gateway/home";
import { settings } from "@zundra/protocol/settings";
import { requiresIncludedAgents } from "./bundled-runtimes.ts";
import { engineTarget, ZUNDRA_ACP_VERSION } from "./engine-artifacts.ts";
import { localAgentCandidates } from "./local-agents.ts";

export interface EngineCandidate {
  path: string;
  /** Installed by the user, by this program, or shipped with it. */
  source: "local" | "private" | "bundled";
  /** A file that must be the pinned build: anything else there is reported, not passed over. */
  managed: boolean;
}

export interface CandidateSearch {
  /** The engine that this program installed. */
  installed: string;
  entrypoint: string;
  /** The folder with the installation manifests. */
  resources: string;
  /** Looks at nothing outside the program's own folders. */
  isolated: boolean;
  /** Takes the place of the search for executables that the user installed. */
  candidates?: (() => string[]) | undefined;
}

export function engineFolderName(): string {
  return `zundra-acp-${ZUNDRA_ACP_VERSION}-${engineTarget()}`;
}

/** Where an engine may lie, in the order in which they are tried. */
export function engineCandidates(search: CandidateSearch): EngineCandidate[] {
  const { installed, entrypoint, resources, isolated } = search;
  const included: EngineCandidate = {
    path: join(resources, "..", "bundled-runtimes", "zundra", entrypoint),
    source: "bundled",
    managed: true,
  };
  if (requiresIncludedAgents(resources)) {
    if (lstatSync(included.path, { throwIfNoEntry: false })) return [included];
    throw new Error(
      "This Zundra package is missing its included Zundra engine. Reinstall the verified package.",
    );
  }
  const local = search.candidates?.() ?? (isolated ? [] : localAgentCandidates("agy"));
  const copies = isolated ? [] : copiesOfOtherInstallations(entrypoint);
  return [
    ...local.map((path): EngineCandidate => ({ path, source: "local", managed: false })),
    { path: installed, source: "private", managed: true },
    ...copies.map((path): EngineCandidate => ({ path, source: "private", managed: false })),
    included,
  ];
}

function copiesOfOtherInstallations(entrypoint: string): string[] {
  const checkout = dirname(gatewayDistPath);
  const shared = sharedWorktreeDevelopmentCache(checkout, entrypoint);
  const earlier =
    "/Applications/Zundra.app/Contents/Resources/app/resources/bundled-runtimes/zundra/agy";
  return [
    developmentCopy(checkout, entrypoint),
    ...(shared ? [shared] : []),
    ...(process.platform === "darwin" ? [earlier] : []),
  ];
}

function developmentCopy(checkout: string, entrypoint: string): string {
  const cache = join(checkout, settings.releases.packageCache, ".cache", "zundra-acp-delivery");
  return join(cache, engineFolderName(), entrypoint);
}

/** The copy of the main checkout, when this checkout is one of its linked git worktrees. */
export function sharedWorktreeDevelopmentCache(
  checkout: string,
  entrypoint: string,
): string | undefined {
  try {
    const pointer = readFileSync(join(checkout, ".git"), "utf8");
    const [, folder] = /^gitdir:\s*(.+)$/m.exec(pointer) ?? [];
    if (!folder) return undefined;
    const gitFolder = resolve(checkout, folder.trim());
    const common = join(gitFolder, "commondir");
    const main = dirname(
      existsSync(common)
        ? resolve(gitFolder, readFileSync(common, "utf8").trim())
        : dirname(dirname(gitFolder)),
    );
    return main === resolve(checkout) ? undefined : developmentCopy(main, entrypoint);
  } catch {
    // No git checkout, or one whose `.git` is a folder of its own.
    return undefined;
  }
}
