import { expect, test, vi } from "vitest";
import { ManualClock } from "../../../../tests/doubles/manual-clock.ts";
import type { NativeImport, NativeUsageImporter } from "./native-usage-importer.ts";
import { NativeUsageSync } from "./native-usage-sync.ts";

test("one pass follows the other while the user wants it, and none outlives that", async () => {
  const clock = new ManualClock();
  const onUpdated = vi.fn<() => void>();
  let end!: (result: NativeImport) => void;
  const begun = vi.fn<NativeUsageImporter["import"]>(
    (_options, signal) =>
      new Promise<NativeImport>((resolve, reject) => {
        end = resolve;
        signal.addEventListener("abort", () => reject(signal.reason as Error));
      }),
  );
  const onProblem = vi.fn<() => void>();
  const sync = new NativeUsageSync({ import: begun }, { onUpdated, onProblem, clock });
  sync.setEnabled(true);
  const shared = sync.import({ enabled: true });
  end({ rows: [], isCut: true });
  expect(await shared).toEqual([]);
  await vi.waitFor(() => expect(onUpdated).toHaveBeenCalledOnce());
  await clock.pass(1000);
  expect(begun).toHaveBeenCalledTimes(2);
  end({ rows: [], isCut: false });
  await vi.waitFor(() => expect(onUpdated).toHaveBeenCalledTimes(2));
  await clock.pass(29_000);
  expect(begun).toHaveBeenCalledTimes(2);
  await clock.pass(1000);
  expect(begun).toHaveBeenCalledTimes(3);
  await sync.suspend();
  await clock.pass(60_000);
  expect(begun).toHaveBeenCalledTimes(3);
  await sync.stop();
  await expect(sync.import({ enabled: true })).rejects.toThrow("has stopped");
  expect(onProblem).not.toHaveBeenCalled();
});
