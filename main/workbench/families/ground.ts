import { EventEmitter } from "node:events";
import type { WorkbenchEvent } from "@zundra/protocol/records/events";
import { Ending } from "../ending.ts";
import { InferenceGate } from "../inference-gate.ts";
import type { WorkbenchOptions } from "../workbench-options.ts";
import type { Family } from "./family.ts";

type Members = "options" | "events" | "emit" | "gate" | "ending";

/** What every family stands on. */
export const groundFamily = (options: WorkbenchOptions): Family<Members> => ({
  make: {
    options: () => options,
    // Agents that wait for other chats listen, too.
    events: () => new EventEmitter<{ event: [WorkbenchEvent] }>().setMaxListeners(0),
    emit:
      ({ events }) =>
      (event) => {
        try {
          events.emit("event", event);
        } catch (error) {
          // What happened has happened, whoever can't hear of it.
          options.onProblem(error);
        }
      },
    gate: () => new InferenceGate(),
    ending: ({ gate, turns, reports, checkpoints, store, usage }) =>
      new Ending({ gate, turns, reports, checkpoints, store, usage }),
  },
});
