import { spawnSync } from "node:child_process";
import { accessSync, constants, readFileSync } from "node:fs";
import { delimiter, join } from "node:path";
import { installedBrowser } from "../packages/shell/src/browser/installed-browsers.mjs";

const root = join(import.meta.dirname, "..");

/** Debian's packages, by the command that tells whether they are there. */
const debianPackages = {
  // By itself the browser keeps out whom the system forbids a sandbox of his own, and draws boxes for
  // Chinese, for emoji, and for the names of most languages.
  chromium: [
    "chromium",
    "chromium-sandbox",
    "fonts-noto-core",
    "fonts-wqy-microhei",
    "fonts-noto-color-emoji",
  ],
  Xvfb: ["xvfb"],
  openbox: ["openbox"],
  xdotool: ["xdotool"],
  git: ["git"],
  rg: ["ripgrep"],
  "chromium-headless-shell": ["chromium-headless-shell"],
};

/** Tests of pages take a third of the time in it, and do without it elsewhere than on Debian. */
export const quickBrowser = isDebian() ? ["chromium-headless-shell"] : [];

function isDebian() {
  try {
    return /^ID=debian$/m.test(readFileSync("/etc/os-release", "utf8"));
  } catch {
    return false;
  }
}

function onPath(name) {
  for (const folder of (process.env.PATH ?? "").split(delimiter)) {
    const file = join(folder, name);
    try {
      accessSync(file, constants.X_OK);
      return file;
    } catch {
      // Not in this folder.
    }
  }
  return undefined;
}

/** The browser that shows the windows: the one that is set, else the first that is installed. */
const findBrowser = () =>
  process.env.ZUNDRA_BROWSER || installedBrowser(process.platform, process.env);

function fail(sentence) {
  console.error(sentence);
  process.exit(1);
}

function run(command, args, options = {}) {
  const { status, stdout, stderr } = spawnSync(command, args, {
    cwd: root,
    stdio: "inherit",
    ...options,
  });
  if (status === 0) return;
  for (const output of [stdout, stderr]) if (output) process.stderr.write(output);
  fail(`\`${command} ${args.join(" ")}\` failed.`);
}

function installDebianPackages(commands) {
  const absent = commands.filter((name) => !onPath(name));
  if (absent.length === 0) return;
  if (!onPath("apt-get")) fail(`Please install ${absent.join(", ")} first, then start again.`);
  const missing = absent.flatMap((name) => debianPackages[name]);
  if (process.getuid?.() !== 0) {
    fail(
      `Please install what is missing, then start again:\n\n  sudo apt install ${missing.join(" ")}\n`,
    );
  }
  console.log(`Installing ${missing.join(", ")} …`);
  const options = {
    env: { ...process.env, DEBIAN_FRONTEND: "noninteractive" },
    // Hundreds of lines, which nobody needs unless it fails.
    stdio: "pipe",
    maxBuffer: 1e8,
  };
  run("apt-get", ["update"], options);
  run("apt-get", ["install", "-y", "--no-install-recommends", ...missing], options);
}

function packagesOf(file) {
  try {
    return JSON.parse(readFileSync(join(root, file), "utf8")).packages;
  } catch {
    return {};
  }
}

/** Whether npm's own list of what it has installed is what the lock file asks for. */
function hasLibraries() {
  const installed = packagesOf("node_modules/.package-lock.json");
  return Object.entries(packagesOf("package-lock.json")).every(([path, { version, optional }]) => {
    if (path === "") return true;
    const found = installed[path];
    return found ? found.version === version : optional;
  });
}

/** Three minutes. Each further attempt has three more, for those with a slow line. */
const installationLimit = 180_000;

function installLibraries() {
  if (hasLibraries()) return;
  console.log("Installing the libraries …");
  const args = ["ci", "--ignore-scripts", "--no-audit", "--no-fund"];
  for (let attempt = 1; ; attempt += 1) {
    const { status, error } = spawnSync("npm", args, {
      cwd: root,
      stdio: "inherit",
      shell: process.platform === "win32",
      timeout: installationLimit * attempt,
    });
    if (status === 0) return;
    // When the registry falls silent in the middle, npm waits for ever. It keeps what has come.
    if (error?.code !== "ETIMEDOUT" || attempt === 4) fail("`npm ci` failed.");
    console.log("That takes too long. Trying again …");
  }
}

/** Windows need a screen: nobody should wait for an installation to hear that there is none. */
export function requireScreen() {
  const { DISPLAY, WAYLAND_DISPLAY } = process.env;
  if (process.platform !== "linux" || DISPLAY || WAYLAND_DISPLAY) return;
  fail("There is no screen for windows: DISPLAY and WAYLAND_DISPLAY aren’t set.");
}

/**
 * Brings what the program needs and the machine lacks: a browser and, on Linux, the commands that a
 * script names besides, then the libraries. What only the user can bring is told before anything is
 * loaded.
 */
export function install(commands = []) {
  if (process.platform === "linux") {
    installDebianPackages(findBrowser() ? commands : ["chromium", ...commands]);
  } else if (!findBrowser()) {
    fail("Please install Chromium, Google Chrome or Microsoft Edge first, then start again.");
  }
  installLibraries();
}
