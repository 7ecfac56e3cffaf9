import { StartProblem } from "../start-problem.ts";
import { installedBrowser } from "./installed-browsers.mjs";

export function findBrowser(
  platform: NodeJS.Platform = process.platform,
  env: NodeJS.ProcessEnv = process.env,
): string {
  const file = installedBrowser(platform, env);
  if (!file) {
    throw new StartProblem(
      "Please install Chromium, Google Chrome or Microsoft Edge first, then start again.",
    );
  }
  return file;
}
