import { type Compatibility, compatibilityFor } from "../compatibility.ts";
import { findDesktopApp } from "./desktop-apps.ts";
import { fileIdentity, findTool, readBinaryVersion } from "../executables.ts";

export interface InspectedSurface {
  installed: boolean;
  version: string | null;
  /** Of the desktop app around it. */
  hostVersion?: string | null;
  hostBuild?: string | null;
  compatibility: Compatibility;
}

/** What a shell would start for each. */
const commands: Readonly<Record<string, string>> = {
  "claude-code-cli": "claude",
  "codex-cli": "codex",
};

/** Asking a tool takes a part of a second, and settings ask whenever their window is looked at. */
const versions = new Map<string, Promise<string>>();

/** Whether an outside app is installed, and known to work with the program. */
export async function inspectSurface(id: string): Promise<InspectedSurface> {
  return id.endsWith("-app") ? inspectApp(id) : inspectTool(id);
}

async function inspectApp(id: string): Promise<InspectedSurface> {
  const app = findDesktopApp(id);
  if (!app) return { installed: false, version: null, compatibility: compatibilityFor(id, null) };
  const version = app.engine === undefined ? app.version : await versionOf(app.engine);
  return {
    installed: true,
    version,
    hostVersion: app.version,
    hostBuild: app.build,
    compatibility: compatibilityFor(id, version),
  };
}

async function inspectTool(id: string): Promise<InspectedSurface> {
  const executable = findTool(commands[id] ?? id);
  const version = executable === undefined ? null : await versionOf(executable);
  return {
    installed: executable !== undefined,
    version,
    compatibility: compatibilityFor(id, version),
  };
}

/** Nothing for a tool that doesn't tell. */
async function versionOf(executable: string): Promise<string | null> {
  try {
    const identity = fileIdentity(executable);
    if (!versions.has(identity)) versions.set(identity, readBinaryVersion(executable));
    return await versions.get(identity)!.catch((error: unknown) => {
      versions.delete(identity);
      throw error;
    });
  } catch {
    return null;
  }
}
