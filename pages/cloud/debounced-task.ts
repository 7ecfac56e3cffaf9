interface DebouncedTaskOptions {
  /** In milliseconds. */
  delay?: number;
  /** After this time it is tried again when it fails, and later each time. Otherwise the next reason is awaited. */
  retryDelay?: number;
  onError?: (error: unknown) => void;
}

const longestRetryDelay = 60_000;

/** Work with many reasons that come together. */
export interface DebouncedTask {
  /** `now`: without waiting for other reasons. */
  schedule(now?: boolean): void;
  dispose(): void;
}

export function createDebouncedTask(
  task: () => Promise<unknown>,
  { delay = 1500, retryDelay, onError }: DebouncedTaskOptions = {},
): DebouncedTask {
  let timer: ReturnType<typeof setTimeout> | undefined;
  let isRetry = false;
  let isRunning = false;
  let isDue = false;
  let isDisposed = false;
  let failures = 0;

  const clear = () => {
    clearTimeout(timer);
    timer = undefined;
    isRetry = false;
  };
  const arm = (wait: number, retries = false) => {
    clear();
    isRetry = retries;
    timer = setTimeout(() => void run(), wait);
  };
  const run = async () => {
    clear();
    isDue = false;
    isRunning = true;
    try {
      await task();
      failures = 0;
    } catch (error) {
      failures += 1;
      if (!isDisposed) onError?.(error);
    }
    isRunning = false;
    if (isDisposed) return;
    if (isDue) arm(delay);
    else if (failures > 0 && retryDelay !== undefined) {
      arm(Math.min(longestRetryDelay, retryDelay * 2 ** (failures - 1)), true);
    }
  };

  return {
    schedule(now = false) {
      if (isDisposed) return;
      if (isRunning) isDue = true;
      else if (now || isRetry || timer === undefined) arm(now ? 0 : delay);
    },
    dispose() {
      isDisposed = true;
      clear();
    },
  };
}
