import { settings } from "@zundra/protocol/settings";
import { readAtMost } from "../../../network/read-at-most.ts";
import type { Installation } from "./installation.ts";
import { versionOf } from "./versions.ts";

const limitMs = 8000;
/** Homebrew tells much about each formula. */
const longestAnswer = 1024 * 1024;

/**
 * The newest version at the source of an installation. Null where the source tells none: the publishers' own
 * updaters follow a channel that only they know.
 */
export async function latestRelease({ origin }: Installation): Promise<string | null> {
  const address = addressFor(origin);
  if (address === undefined) return null;
  try {
    const response = await fetch(address, {
      headers: { accept: "application/json" },
      signal: AbortSignal.timeout(limitMs),
    });
    if (!response.ok) return null;
    const text = String((await readAtMost(response, longestAnswer)) ?? "null");
    const answer = JSON.parse(text) as {
      version?: unknown;
      versions?: { stable?: unknown };
    };
    return versionOf(answer.version ?? answer.versions?.stable);
  } catch {
    return null;
  }
}

function addressFor(origin: Installation["origin"]): string | undefined {
  const { homebrewOrigin, npmHost } = settings.releases;
  if (origin.source === "homebrew") {
    return `${homebrewOrigin}/api/${origin.brewKind}/${encodeURIComponent(origin.brewName)}.json`;
  }
  if (origin.source === "npm") {
    return `https://${npmHost}/${encodeURIComponent(origin.packageName)}/latest`;
  }
  return undefined;
}
