import { accessSync, constants } from "node:fs";
import { delimiter, join } from "node:path";

// Plain JavaScript, since `npm start` asks too, on a Node that reads no TypeScript.

const linux = [
  "chromium",
  "chromium-browser",
  "google-chrome",
  "google-chrome-stable",
  "microsoft-edge",
  "microsoft-edge-stable",
];

const mac = ["Chromium", "Google Chrome", "Microsoft Edge"].map(
  (name) => `/Applications/${name}.app/Contents/MacOS/${name}`,
);

const windows = [
  "Chromium/Application/chrome.exe",
  "Google/Chrome/Application/chrome.exe",
  "Microsoft/Edge/Application/msedge.exe",
];

function foldersOf(platform, env) {
  if (platform !== "win32") return (env.PATH ?? "").split(delimiter);
  return [env.LOCALAPPDATA, env.ProgramFiles, env["ProgramFiles(x86)"]];
}

/** All places where a browser that can show our windows may be installed, the preferred first. */
function places(platform, env) {
  if (platform === "darwin") return mac;
  const folders = foldersOf(platform, env).filter(Boolean);
  const programs = platform === "win32" ? windows : linux;
  return programs.flatMap((program) => folders.map((folder) => join(folder, program)));
}

function canRun(file) {
  try {
    accessSync(file, constants.X_OK);
    return true;
  } catch {
    return false;
  }
}

export const installedBrowser = (platform, env) => places(platform, env).find(canRun);
