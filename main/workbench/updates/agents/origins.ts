import { existsSync, readFileSync } from "node:fs";
import { join, relative, sep } from "node:path";
import { fileIdentity, isExecutable } from "@zundra/gateway/executables";
import { isWithin } from "../../../files/inside.ts";
import { realPathOf } from "../../../files/real-path.ts";
import type { HomebrewOrigin, NpmOrigin } from "./installation.ts";
import type { UpdateTarget } from "./targets.ts";

/** Homebrew's installation of a target, if `path` lies in one and its `brew` is there. */
export function brewOrigin(
  path: string,
  { brewNames = [] }: UpdateTarget,
  prefixes: readonly string[],
): HomebrewOrigin | undefined {
  for (const prefix of prefixes.map((folder) => realPathOf(folder) ?? folder)) {
    const manager = join(prefix, "bin", "brew");
    if (!isExecutable(manager)) continue;
    for (const [folder, brewKind] of [
      ["Caskroom", "cask"],
      ["Cellar", "formula"],
    ] as const) {
      const root = join(prefix, folder);
      if (!isWithin(root, path)) continue;
      const [brewName, version] = relative(root, path).split(sep);
      if (!brewName || !version || !brewNames.includes(brewName)) continue;
      const packageRoot = join(root, brewName, version);
      const managerIdentity = fileIdentity(manager);
      return {
        source: "homebrew",
        prefix,
        manager,
        managerIdentity,
        brewKind,
        brewName,
        packageRoot,
      };
    }
  }
  return undefined;
}

interface PackageManifest {
  name?: unknown;
  version?: unknown;
  optionalDependencies?: Record<string, unknown>;
}

const readManifest = (folder: string) =>
  JSON.parse(readFileSync(join(folder, "package.json"), "utf8")) as PackageManifest;

const globalPackages = `${sep}lib${sep}node_modules${sep}`;
const claudeBuild = /^@anthropic-ai\/claude-code-(?:darwin|linux|win32)-(?:arm64|x64)(?:-musl)?$/;

/** A global installation by the npm of the same prefix. */
export function npmOrigin(path: string, { npmPackage }: UpdateTarget): NpmOrigin | undefined {
  const at = path.indexOf(globalPackages);
  if (npmPackage === undefined || at < 0) return undefined;
  const prefix = path.slice(0, at);
  const packages = join(prefix, "lib", "node_modules");
  const packageRoot = join(packages, npmPackage);
  const manager = join(prefix, "bin", "npm");
  try {
    if (!isExecutable(manager)) return undefined;
    const manifest = readManifest(packageRoot);
    if (manifest.name !== npmPackage) return undefined;
    if (!isWithin(packageRoot, path) && !isBuildOf(manifest, packages, path)) return undefined;
    const managerIdentity = fileIdentity(manager);
    return {
      source: "npm",
      prefix,
      manager,
      managerIdentity,
      packageName: npmPackage,
      packageRoot,
    };
  } catch {
    return undefined;
  }
}

/** Claude Code's launcher may be a link to the build for this system, which is a package beside it. */
function isBuildOf(main: PackageManifest, packages: string, path: string): boolean {
  const name = relative(packages, path).split(sep).slice(0, 2).join("/");
  if (!claudeBuild.test(name) || !Object.hasOwn(main.optionalDependencies ?? {}, name))
    return false;
  const build = readManifest(join(packages, name));
  return build.name === name && build.version === main.version;
}

/** Whether the program's own files hold a path; there are none where nothing is installed. */
export const isOwnFile = (path: string, appRoot: string): boolean =>
  existsSync(appRoot) && isWithin(realPathOf(appRoot) ?? appRoot, path);
