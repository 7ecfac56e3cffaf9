import { copyFileSync, mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";

/** The scripted Codex tool. It runs as it is, and so does a copy of it. */
export const codexDouble = join(import.meta.dirname, "codex-app-server.mjs");

/** Installs the scripted tool as its makers ship the real one, with a companion beside it. */
export function installCodexDouble(folder: string): string {
  const executable = join(folder, "bin/codex");
  mkdirSync(join(folder, "bin"), { recursive: true });
  mkdirSync(join(folder, "codex-resources"));
  copyFileSync(codexDouble, executable);
  writeFileSync(join(folder, "bin/codex-code-mode-host"), "");
  writeFileSync(join(folder, "codex-resources/bwrap"), "");
  writeFileSync(join(folder, "codex-package.json"), "{}");
  return executable;
}
