import { spawnSync } from "node:child_process";
import { createHash } from "node:crypto";
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  renameSync,
  rmSync,
  writeFileSync,
} from "node:fs";
import { join } from "node:path";

const root = join(import.meta.dirname, "..");
const { arch, platform } = process;

/** The small programs that do what Node can't. `stamp` proves to their users from which source they were made. */
const helpers = [
  {
    // Swaps files for the file worker. Without it the worker asks perl, which takes a little longer.
    name: "bridge-commit",
    source: "resources/bridge-commit.c",
    isFor: platform !== "win32",
    place: "dist/bridge-commit-native",
    prefix: "",
    flags: [],
    stamp: (source, binary) => ["identity.json", { source, arch, binary }],
  },
  {
    // Gives the engine's own interface a terminal that nobody sees.
    name: "zundra-terminal",
    source: "resources/zundra-terminal/zundra-terminal.c",
    isFor: platform !== "win32",
    place: "dist/zundra-terminal",
    prefix: "",
    flags: ["-lutil"],
    stamp: (sourceSha256) => ["BUILD.json", { format: 1, sourceSha256, arch }],
  },
  {
    // Opens and restarts the agents' desktop apps.
    name: "agent-lifecycle",
    source: "resources/agent-lifecycle/agent-lifecycle.m",
    isFor: platform === "darwin",
    place: "dist/zundra-app-control",
    prefix: "appkit-v1-",
    flags: ["-fobjc-arc", "-framework", "AppKit"],
    stamp: (sourceSha256) => ["BUILD.json", { format: 1, sourceSha256, arch }],
  },
  {
    // Reads and uses the windows of other applications for agents.
    name: "computer-control",
    source: "resources/computer-use/computer-control.m",
    isFor: platform === "darwin",
    place: "dist/zundra-computer-control",
    prefix: "ax-v1-",
    flags: [
      "-fobjc-arc",
      ...["AppKit", "ApplicationServices", "Carbon"].flatMap((name) => ["-framework", name]),
      // Older systems lack it.
      "-weak_framework",
      "ScreenCaptureKit",
    ],
    stamp: (sourceSha256) => ["BUILD.json", { format: 1, sourceSha256, arch }],
  },
];

const sha256Of = (path) => createHash("sha256").update(readFileSync(path)).digest("hex");

/** On a Mac without Apple's developer tools, `cc` opens a window that offers to install them. */
const hasCompiler = () =>
  platform !== "darwin" || spawnSync("xcode-select", ["-p"], { stdio: "ignore" }).status === 0;

/** Compiles what this system needs and lacks. Without a compiler the program goes on without it. */
export function buildNativeHelpers() {
  const missing = helpers.filter((helper) => helper.isFor && !existsSync(folderOf(helper)));
  if (missing.length > 0 && hasCompiler()) missing.forEach(compile);
}

function folderOf({ source, place, prefix }) {
  const digest = sha256Of(join(root, source));
  return join(root, place, `${prefix}${arch}-${digest.slice(0, 20)}`);
}

function compile(helper) {
  const { name, source, place, flags, stamp } = helper;
  const file = join(root, source);
  const places = join(root, place);
  mkdirSync(places, { recursive: true });
  const making = mkdtempSync(join(places, "making-"));
  try {
    const binary = join(making, name);
    const { status } = spawnSync("cc", ["-O2", "-o", binary, file, ...flags], { stdio: "ignore" });
    if (status !== 0) return;
    const [stampName, content] = stamp(sha256Of(file), sha256Of(binary));
    writeFileSync(join(making, stampName), JSON.stringify(content));
    renameSync(making, folderOf(helper));
  } finally {
    rmSync(making, { recursive: true, force: true });
  }
}
