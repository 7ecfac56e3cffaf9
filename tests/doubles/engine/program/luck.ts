import { closeSync, openSync } from "node:fs";
import { join } from "node:path";
import { note } from "./record.ts";
import { type BadLuck, programFolder, readSetting } from "./setting.ts";

const setting = readSetting();

/** Finds the bad luck that waits at this place and uses it up. */
export function unlucky(name: string, at?: string): BadLuck | undefined {
  const index = setting.luck.findIndex(
    (luck, number) => luck.name === name && (!luck.at || luck.at === at) && strikes(luck, number),
  );
  if (index === -1) return undefined;
  note("luck", { name, place: at });
  return setting.luck[index];
}

/** Whether it is still to come: of all processes only one can make its file. */
function strikes(luck: BadLuck, number: number): boolean {
  if (luck.always) return true;
  try {
    closeSync(openSync(join(programFolder, `.struck-${number}`), "wx"));
    return true;
  } catch {
    return false;
  }
}
