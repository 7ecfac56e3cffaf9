import type { TurnRecord } from "@zundra/protocol/records/turn";
import { searchThread } from "../../pages/workspace/assistants/thread/search/thread-search.ts";
import { type Benchmark, middle, watchPauses } from "./benchmark.ts";

const words = "The **ferry** leaves at `09:15`, and the way round the island takes two hours. ";

const turns = JSON.stringify(
  Array.from({ length: 2000 }, (_, index) => ({
    id: String(index),
    status: "completed",
    startedAt: new Date(index * 60_000).toISOString(),
    items: [
      { id: `${index}:1`, type: "userMessage", text: `Day ${index}: ${words}` },
      { id: `${index}:2`, type: "agentMessage", text: words.repeat(20) },
    ],
  })),
);

/** As it comes from the service: nobody has read it yet. */
const thread = (): TurnRecord[] => JSON.parse(turns);

export default [
  {
    what: "Search 2,000 messages to an assistant and its answers",
    against: "50 ms",
    aim: 1,
    async measure() {
      const times = Array.from({ length: 9 }, thread).map((turns) => {
        const longestPause = watchPauses();
        const found = searchThread(turns, "day 1999", "all");
        if (found.length !== 1) throw new Error("The search missed the message.");
        return longestPause();
      });
      return { ours: middle(times), theirs: 50 };
    },
  },
] satisfies Benchmark[];
