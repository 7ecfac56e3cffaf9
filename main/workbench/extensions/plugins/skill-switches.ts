import { existsSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { atomicJson } from "@zundra/system/replace-file";

/** Which skills of plugins the user has switched off, by their folders. */
export class PluginSkillSwitches {
  readonly #path: string;

  constructor(root: string) {
    this.#path = join(root, "disabled-plugin-skills.json");
  }

  /** Without a file that can be read, all are on. */
  read(): string[] {
    try {
      const saved: unknown = JSON.parse(readFileSync(this.#path, "utf8"));
      return Array.isArray(saved) ? saved.filter((path) => typeof path === "string") : [];
    } catch {
      return [];
    }
  }

  set(path: string, enabled: boolean): void {
    const others = this.read().filter((off) => off !== path);
    atomicJson(this.#path, enabled ? others : [...others, path]);
  }

  /** A plugin that comes back begins as it did at first. */
  forgetMissing(): void {
    const saved = this.read();
    const kept = saved.filter((path) => existsSync(path));
    if (kept.length !== saved.length) atomicJson(this.#path, kept);
  }
}
