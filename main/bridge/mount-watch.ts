import { type Clock, steadyClock } from "@zundra/system/clock";
import { isShared, type LiveMount } from "./context.ts";
import { isExcludedName, watchable } from "./served-names.ts";
import { mayBeMadeByTool } from "./sync/engine/skip-rules.ts";
import { watchFolders } from "./watch-folders.ts";

const quietMs = 1500;
const pollMs = 180_000;

export interface MountEvents {
  /** Something in the folder is different: what is being compared now is old. */
  changed: () => void;
  /** It is time to compare. With `force` nobody knows whether anything is different. */
  compare: (force: boolean) => void;
}

/**
 * Tells when a folder that the cloud has too should be compared with it, until the function that comes back is called.
 * Where no folder can be watched, it is time every few minutes.
 */
export function watchMount(
  { record }: Pick<LiveMount, "record">,
  { changed, compare }: MountEvents,
  clock: Clock = steadyClock,
): () => void {
  let isOver = false;
  let cancelTimer: (() => void) | undefined;
  let stopWatching: (() => void) | undefined;

  const poll = () => {
    cancelTimer = clock.after(pollMs, () => {
      compare(true);
      if (!isOver) poll();
    });
  };
  const failed = () => {
    cancelTimer?.();
    changed();
    poll();
  };
  const events = {
    failed,
    changed: (path: string | undefined) => {
      if (record.policy === "sparse" && path && !watchable(path)) return;
      changed();
      cancelTimer?.();
      cancelTimer = clock.after(quietMs, () => compare(false));
    },
  };

  if (isShared(record)) {
    try {
      const isLeftOut = record.policy === "cloud" ? mayBeMadeByTool : isExcludedName;
      stopWatching = watchFolders(record.root, events, isLeftOut);
    } catch {
      // Some disks tell nobody of changes.
      poll();
    }
  }
  return () => {
    isOver = true;
    cancelTimer?.();
    stopWatching?.();
  };
}
