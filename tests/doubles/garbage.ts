import { setImmediate as nextLoopTurn } from "node:timers/promises";
import { setFlagsFromString } from "node:v8";
import { runInNewContext } from "node:vm";

/** Takes out of memory all that nobody has any more. */
export async function collectGarbage(): Promise<void> {
  // What a weak reference has given stays until the loop goes on.
  await nextLoopTurn();
  setFlagsFromString("--expose-gc");
  (runInNewContext("gc") as () => void)();
}
