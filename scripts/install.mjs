import { spawnSync } from "node:child_process";
import { accessSync, constants, existsSync, readFileSync, writeFileSync } from "node:fs";
import { delimiter, join } from "node:path";

const root = join(import.meta.dirname, "..");

/** Debian's packages, by the command that tells whether each is there. */
const debianPackages = {
  chromium: "chromium",
  Xvfb: "xvfb",
  openbox: "openbox",
  xdotool: "xdotool",
  git: "git",
  rg: "ripgrep",
};

const browserNames = [
  "chromium",
  "chromium-browser",
  "google-chrome",
  "google-chrome-stable",
  "microsoft-edge",
];

export function onPath(name) {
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

const macBrowsers = [
  "/Applications/Chromium.app/Contents/MacOS/Chromium",
  "/Applications/Google Chrome.app/Contents/MacOS/Google Chrome",
  "/Applications/Microsoft Edge.app/Contents/MacOS/Microsoft Edge",
];

/** The browser that shows the windows: the one that is set, else the first that is installed. */
export function findBrowser() {
  if (process.env.ZUNDRA_BROWSER) return process.env.ZUNDRA_BROWSER;
  return (
    browserNames.map(onPath).find(Boolean) ??
    (process.platform === "darwin" ? macBrowsers.find((file) => existsSync(file)) : undefined)
  );
}

function run(command, args, options = {}) {
  const { status } = spawnSync(command, args, { cwd: root, stdio: "inherit", ...options });
  if (status !== 0) fail(`\`${command} ${args.join(" ")}\` failed.`);
}

function fail(sentence) {
  console.error(sentence);
  process.exit(1);
}

function installLibraries() {
  const stamp = join(root, "node_modules", ".installed-lock");
  const lock = readFileSync(join(root, "package-lock.json"), "utf8");
  if (existsSync(stamp) && readFileSync(stamp, "utf8") === lock) return;
  console.log("Installing the libraries …");
  run("npm", ["ci", "--ignore-scripts", "--no-audit", "--no-fund"], {
    shell: process.platform === "win32",
  });
  writeFileSync(stamp, lock);
}

function installDebianPackages(commands) {
  const missing = commands.filter((name) => !onPath(name)).map((name) => debianPackages[name]);
  if (missing.length === 0) return;
  if (process.getuid?.() !== 0 || !onPath("apt-get")) {
    fail(`Please install ${missing.join(" and ")} first, then start again.`);
  }
  console.log(`Installing ${missing.join(", ")} …`);
  const env = { ...process.env, DEBIAN_FRONTEND: "noninteractive" };
  run("apt-get", ["update", "-qq"], { env });
  run("apt-get", ["install", "-y", "-qq", "--no-install-recommends", ...missing], { env });
}

/**
 * Brings what the program needs and the machine lacks: the libraries, a browser and, on Linux, the
 * commands that a script names besides.
 */
export function install(commands = []) {
  installLibraries();
  if (process.platform === "linux") {
    installDebianPackages(findBrowser() ? commands : ["chromium", ...commands]);
  } else if (!findBrowser()) {
    fail("Please install Chromium, Google Chrome or Microsoft Edge first, then start again.");
  }
}
