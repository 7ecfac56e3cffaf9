import fs from "node:fs";
import { syncBuiltinESMExports } from "node:module";

/** Calls that can fail for want of space. */
const needSpace = ["openSync", "writeFileSync", "mkdirSync", "renameSync", "linkSync"] as const;
const others = ["fsync", "fsyncSync", "fchmodSync", "rmSync", "rmdirSync", "copyFileSync"] as const;

export type Fault = "killed" | "disk full";

/**
 * Does `work` on a disk that fails at the given call, counted from 0, in the middle of what it writes.
 * "killed": from then on nothing reaches the disk any more, as when the process had ended there.
 * Gives the number of calls that were made.
 */
export async function onFailingDisk(
  fault: Fault,
  failAt: number,
  work: () => unknown,
): Promise<number> {
  const names = fault === "killed" ? [...needSpace, ...others] : needSpace;
  const originals = Object.fromEntries(names.map((name) => [name, fs[name]]));
  let calls = 0;
  let isInside = false;
  for (const name of names) {
    /** Some of these functions are made of others, which then are no calls of their own. */
    const original = (...args: unknown[]): unknown => {
      isInside = true;
      try {
        return (originals[name] as (...args: unknown[]) => unknown)(...args);
      } finally {
        isInside = false;
      }
    };
    const replacement = (...args: unknown[]) => {
      const isReading = name === "openSync" && !/[wa]/.test(String(args[1]));
      if (isInside || isReading) return (originals[name] as typeof original)(...args);
      const call = calls;
      calls += 1;
      if (call === failAt && name === "writeFileSync") {
        const data = Buffer.from(args[1] as string);
        original(args[0], data.subarray(0, data.length / 2));
      }
      if (call === failAt || (fault === "killed" && call > failAt)) throw new Error(fault);
      // Nobody pulls the plug here, so there is no need to wait for the disk.
      if (name === "fsync") setImmediate(args[1] as () => void);
      return name.startsWith("fsync") ? undefined : original(...args);
    };
    Object.assign(fs, { [name]: replacement });
  }
  syncBuiltinESMExports();
  try {
    await work();
  } finally {
    Object.assign(fs, originals);
    syncBuiltinESMExports();
  }
  return calls;
}
