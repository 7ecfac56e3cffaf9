import type { UpdateTargetId } from "./targets.ts";

/** A package manager that alone may replace what it has installed. */
export interface PackageManager {
  prefix: string;
  /** Its executable, in the same prefix. */
  manager: string;
  managerIdentity: string;
}

export interface HomebrewOrigin extends PackageManager {
  source: "homebrew";
  brewKind: "cask" | "formula";
  brewName: string;
  /** What belongs to the installation: whatever runs from there uses it. */
  packageRoot: string;
}

export interface NpmOrigin extends PackageManager {
  source: "npm";
  packageName: string;
  packageRoot: string;
}

export type Origin =
  | HomebrewOrigin
  | NpmOrigin
  | { source: "native"; packageRoot: string }
  | { source: "desktop" | "unknown" }
  | {
      source: "bundled";
      /** Only of our own engines. */
      installed?: boolean;
      /** Where their executable came from. */
      detail?: string;
    };

/** What was found of a target on this computer. */
export interface Installation {
  id: UpdateTargetId;
  /** The real executable, or the app's folder. */
  path: string | null;
  /** What a shell starts: the path itself or a link to it. */
  launcher: string | null;
  /** Changes when the executable is replaced, moved or touched. */
  identity: string | null;
  version: string | null;
  origin: Origin;
  /** Why it could not be looked at. */
  problem?: string;
}

/** Who installed it; two installations with different owners are never the same. */
const managerIdentityOf = ({ origin }: Installation): string | undefined =>
  "managerIdentity" in origin ? origin.managerIdentity : undefined;

/** Whether nothing of it has changed since. */
export function isSameInstallation(one: Installation, other: Installation): boolean {
  return (
    one.identity === other.identity &&
    one.path === other.path &&
    one.origin.source === other.origin.source &&
    managerIdentityOf(one) === managerIdentityOf(other)
  );
}
