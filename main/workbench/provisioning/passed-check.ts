import { readFileSync } from "node:fs";
import { release } from "node:os";
import { join } from "node:path";
import { BUNDLED_CODEX_PROFILE } from "@zundra/gateway/compatibility";
import { atomicJson } from "@zundra/system/replace-file";
import { sha256 } from "@zundra/system/sha256";
import { engineBundleFingerprint } from "./engine-fingerprint.ts";

/**
 * Runs the long check of an engine once, and then not again until the engine, the program or the system is
 * another. What fails is tried again each time.
 */
export async function checkOnce(
  folder: string,
  executable: string,
  protocol: string,
  check: () => Promise<void>,
): Promise<void> {
  const file = join(folder, "engine-check.json");
  const around = [BUNDLED_CODEX_PROFILE, sha256(readFileSync(protocol)), release()];
  const subject = () => sha256([engineBundleFingerprint(executable), ...around].join("|"));
  const before = subject();
  if (passedBefore(file) === before) return;
  await check();
  // Without the note the next start checks again.
  if (subject() === before) {
    try {
      atomicJson(file, { passed: before });
    } catch (error) {
      console.error(error);
    }
  }
}

function passedBefore(file: string): unknown {
  try {
    return (JSON.parse(readFileSync(file, "utf8")) as { passed?: unknown } | null)?.passed;
  } catch {
    return undefined;
  }
}
