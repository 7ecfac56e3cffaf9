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
const source = join(root, "resources/bridge-commit.c");
const places = join(root, "dist/bridge-commit-native");

const sha256Of = (path) => createHash("sha256").update(readFileSync(path)).digest("hex");

/**
 * Compiles the small program that swaps files for the file worker. Without a compiler the worker asks perl, which
 * takes a little longer.
 */
export function buildCommitHelper() {
  if (process.platform === "win32") return;
  const digest = sha256Of(source);
  const folder = join(places, `${process.arch}-${digest.slice(0, 20)}`);
  if (existsSync(folder)) return;
  mkdirSync(places, { recursive: true });
  const making = mkdtempSync(join(places, "making-"));
  try {
    const binary = join(making, "bridge-commit");
    const { status } = spawnSync("cc", ["-O2", "-o", binary, source], { stdio: "ignore" });
    if (status !== 0) return;
    const identity = { source: digest, arch: process.arch, binary: sha256Of(binary) };
    writeFileSync(join(making, "identity.json"), JSON.stringify(identity));
    renameSync(making, folder);
  } finally {
    rmSync(making, { recursive: true, force: true });
  }
}
