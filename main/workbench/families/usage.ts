import { UsageRecorder } from "../usage/usage-recorder.ts";
import { UsageStore } from "../usage/usage-store.ts";
import type { Family } from "./family.ts";

export const usageFamily: Family<"usage" | "usageRecorder"> = {
  make: {
    usage: ({ options: { root, onProblem, clock } }) => new UsageStore(root, { onProblem, clock }),
    usageRecorder: ({ usage }) => new UsageRecorder(usage),
  },
};
