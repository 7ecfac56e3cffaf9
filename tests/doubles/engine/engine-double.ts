import { execFileSync } from "node:child_process";
import { existsSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { BadLuck, Setting } from "./program/setting.ts";

export type { BadLuck, ScriptedStep } from "./program/setting.ts";

/** Something that the engine saw or did: see the README for the kinds. */
export interface RecordEntry {
  kind: string;
  pid: number;
  at: number;
  [more: string]: unknown;
}

export interface EngineDouble {
  /** For `ZUNDRA_TEST_ENGINE`. */
  executable: string;
  version: string;
  /** Holds for processes that start from now on. */
  set: (setting: Partial<Omit<Setting, "luck" | "version">>) => void;
  /** Adds bad luck to what is still to come. */
  strike: (...luck: BadLuck[]) => void;
  record: (kind?: string) => RecordEntry[];
  /** What broke the rules of the wire, in sentences. Expect none at the end of every test. */
  faults: () => string[];
}

/** Puts the double into a folder of the test's own. */
export function installEngineDouble(folder: string, given: Partial<Setting> = {}): EngineDouble {
  const build = join(import.meta.dirname, "build.mjs");
  const executable = execFileSync(process.execPath, [build, folder], { encoding: "utf8" }).trim();
  const setting: Partial<Setting> = { version: "1.5.20", ...given };
  const write = () => writeFileSync(join(folder, "agy.json"), JSON.stringify(setting));
  write();
  const file = join(folder, "record.jsonl");
  const record = (kind?: string) =>
    (existsSync(file) ? readFileSync(file, "utf8").trim().split("\n") : [])
      .map((line) => JSON.parse(line) as RecordEntry)
      .filter((entry) => !kind || entry.kind === kind);
  return {
    executable,
    version: setting.version!,
    set: (changes) => {
      Object.assign(setting, changes);
      write();
    },
    strike: (...more) => {
      setting.luck = [...(setting.luck ?? []), ...more];
      write();
    },
    record,
    faults: () =>
      record()
        .filter(({ kind }) => kind === "fault" || kind === "broken")
        .map(({ text }) => String(text)),
  };
}
