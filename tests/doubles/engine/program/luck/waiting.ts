import { closeSync, openSync } from "node:fs";
import { join } from "node:path";
import { note } from "../record.ts";
import { type BadLuck, programFolder, readSetting } from "../setting.ts";

const setting = readSetting();

/**
 * Finds the bad luck of this name that waits here and uses it up. One that names no place strikes
 * wherever it is asked for first.
 */
export function unlucky(name: string, place?: string): BadLuck | undefined {
  return use((luck) => luck.name === name && (!luck.at || luck.at === place))[0];
}

/** All that waits for this moment, where `usual` tells the moment of those that name none. */
export function unluckyAt(moment: string, usual: (name: string) => string | undefined): BadLuck[] {
  return use(({ name, at }) => {
    const own = usual(name);
    return own !== undefined && (at ?? own) === moment;
  });
}

function use(isMeant: (luck: BadLuck) => boolean): BadLuck[] {
  return setting.luck.filter((luck, number) => {
    const strikes = isMeant(luck) && isToCome(luck, number);
    if (strikes) note("luck", { name: luck.name });
    return strikes;
  });
}

/** Of all processes only one can make the file that says it has struck. */
function isToCome(luck: BadLuck, number: number): boolean {
  if (luck.always) return true;
  try {
    closeSync(openSync(join(programFolder, `.struck-${number}`), "wx"));
    return true;
  } catch {
    return false;
  }
}
