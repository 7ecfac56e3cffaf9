interface DebouncedTaskOptions {
  /** In milliseconds. */
  delay?: number;
  retryDelay?: number;
  onError?: (error: unknown) => void;
}

/** Work with many reasons that come together. What fails is tried again. */
export interface DebouncedTask {
  /** `now`: without waiting for other reasons. */
  schedule(now?: boolean): void;
  dispose(): void;
}

export function createDebouncedTask(
  task: () => Promise<unknown>,
  { delay = 1500, retryDelay = 5000, onError }: DebouncedTaskOptions = {},
): DebouncedTask {
  let timer: ReturnType<typeof setTimeout> | undefined;
  let isRetry = false;
  let isRunning = false;
  let isDue = false;
  let isDisposed = false;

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
    let hasFailed = false;
    try {
      await task();
    } catch (error) {
      hasFailed = true;
      if (!isDisposed) onError?.(error);
    }
    isRunning = false;
    if (isDisposed) return;
    if (isDue) arm(delay);
    else if (hasFailed) arm(retryDelay, true);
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
