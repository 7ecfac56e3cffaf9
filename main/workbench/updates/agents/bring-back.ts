import { existsSync } from "node:fs";
import { dirname } from "node:path";
import { isExecutable } from "@zundra/gateway/executables";
import type { Installation } from "./installation.ts";
import { putBackRetired, retiredBeside } from "./npm-leftovers.ts";
import type { UpdateTargetId } from "./targets.ts";
import { npmInstall, type UpdateStep } from "./update-rows.ts";

export interface BringBackOptions {
  inspect: (target: UpdateTargetId) => Promise<Installation>;
  run: (step: UpdateStep) => Promise<unknown>;
}

/**
 * An installer that was ended half-way may have left no tool at all: then the old one comes back. Gives what is
 * there in the end.
 */
export async function bringBack(
  lost: Installation,
  { inspect, run }: BringBackOptions,
): Promise<Installation> {
  const { id, launcher, version, origin } = lost;
  let now = await inspect(id);
  const isThere = () =>
    launcher === null || version === null || (isExecutable(launcher) && now.version !== null);
  if (isThere() || launcher === null) return now;
  if (origin.source === "npm") {
    putBackRetired(origin, launcher);
    now = await inspect(id);
  }
  for (const step of restoringSteps(lost)) {
    if (isThere()) break;
    await run(step);
    now = await inspect(id);
  }
  return now;
}

/** Homebrew keeps the old version until the new one is in place, but can install nothing except its newest. */
function restoringSteps({ version, origin }: Installation): UpdateStep[] {
  if (origin.source === "npm" && version !== null) return [npmInstall(origin, version)];
  if (origin.source !== "homebrew") return [];
  const { manager: executable, brewKind, brewName } = origin;
  const phase = "Installing the update";
  if (brewKind === "cask") return [{ executable, args: ["reinstall", "--cask", brewName], phase }];
  return [
    { executable, args: ["link", brewName], phase },
    { executable, args: ["reinstall", brewName], phase },
  ];
}

/** Whether an update has left something behind. Without that the user has removed the tool, and it stays away. */
export function isHalfThere({ launcher, origin }: Installation): boolean {
  if (launcher === null || !("packageRoot" in origin)) return false;
  const { source, packageRoot } = origin;
  if (source === "homebrew") return existsSync(dirname(packageRoot));
  return existsSync(packageRoot) || retiredBeside(packageRoot).length > 0;
}
