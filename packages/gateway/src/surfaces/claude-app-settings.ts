import { existsSync } from "node:fs";
import { homedir } from "node:os";
import { join } from "node:path";
import { isRecord } from "@zundra/protocol/values";
import { withApplied, withoutEntry } from "./library-settings.ts";
import type { SettingsChange } from "./own-settings.ts";
import { changeOf, ownFile, readSettings } from "./settings-file.ts";
import type { SurfaceSetup, SurfaceState } from "./surface-setup.ts";

/** Where the Claude app keeps its choices of where models come from. */
const claudeAppLibrary = () =>
  join(homedir(), "Library/Application Support/Claude-3p/configLibrary");

/** The name of ours, always the same: what an earlier connection has left is known by it. */
const entryId = "7a756e64-7261-4000-8000-67656d696e69";

const indexPath = () => join(claudeAppLibrary(), "_meta.json");

/** The app takes its models from the one entry of its library that is applied. */
export const claudeAppSetup: SurfaceSetup = {
  status(): SurfaceState {
    const applied = appliedIn(indexPath());
    return { state: applied === undefined || applied === entryId ? "inactive" : "external" };
  },
  changes({ gatewayUrl, token }): SettingsChange[] {
    const entry = {
      inferenceProvider: "gateway",
      inferenceGatewayBaseUrl: gatewayUrl,
      inferenceGatewayApiKey: token,
      inferenceGatewayAuthScheme: "bearer",
    };
    const index = changeOf(
      indexPath(),
      (text) => ({
        after: withApplied(text, { id: entryId, name: "Zundra" }),
        own: { form: "library", id: entryId },
      }),
      (text) => withoutEntry(text, entryId),
    );
    const path = join(claudeAppLibrary(), `${entryId}.json`);
    return [ownFile(path, JSON.stringify(entry, null, 2)), index];
  },
};

/** Nothing for a damaged file; whoever wants to change it hears of that. */
function appliedIn(path: string): unknown {
  try {
    const index: unknown = existsSync(path) ? JSON.parse(readSettings(path) ?? "{}") : {};
    return isRecord(index) ? (index.appliedId ?? undefined) : undefined;
  } catch {
    return undefined;
  }
}
