import { accessSync, constants } from "node:fs";
import { delimiter, join } from "node:path";
import { StartProblem } from "../start-problem.ts";

const commands = [
  "chromium",
  "chromium-browser",
  "google-chrome",
  "google-chrome-stable",
  "microsoft-edge",
  "microsoft-edge-stable",
];

const macPrograms = ["Chromium", "Google Chrome", "Microsoft Edge"].map(
  (name) => `/Applications/${name}.app/Contents/MacOS/${name}`,
);

const windowsPrograms = [
  "Chromium\\Application\\chrome.exe",
  "Google\\Chrome\\Application\\chrome.exe",
  "Microsoft\\Edge\\Application\\msedge.exe",
];

/** All places where a browser that can show our windows may be installed, the preferred first. */
function candidates(platform: NodeJS.Platform, env: NodeJS.ProcessEnv): string[] {
  if (platform === "darwin") return macPrograms;
  if (platform === "win32") {
    const folders = [env.LOCALAPPDATA, env.ProgramFiles, env["ProgramFiles(x86)"]];
    return windowsPrograms.flatMap((program) =>
      folders.flatMap((folder) => (folder ? [join(folder, program)] : [])),
    );
  }
  const folders = (env.PATH ?? "").split(delimiter).filter(Boolean);
  return commands.flatMap((command) => folders.map((folder) => join(folder, command)));
}

function canRun(file: string): boolean {
  try {
    accessSync(file, constants.X_OK);
    return true;
  } catch {
    return false;
  }
}

export function findBrowser(
  platform: NodeJS.Platform = process.platform,
  env: NodeJS.ProcessEnv = process.env,
): string {
  const file = candidates(platform, env).find(canRun);
  if (!file) {
    throw new StartProblem(
      "Please install Chromium, Google Chrome or Microsoft Edge first, then start again.",
    );
  }
  return file;
}
