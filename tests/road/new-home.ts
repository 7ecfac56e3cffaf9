import { mkdirSync, mkdtempSync } from "node:fs";
import { homedir } from "node:os";
import { join } from "node:path";

/** A person's home folder. Below the system's temporary folder commands would run in no sandbox. */
export function newHome(): string {
  const caches = join(homedir(), ".cache");
  mkdirSync(caches, { recursive: true });
  return mkdtempSync(join(caches, "zundra-road-"));
}
