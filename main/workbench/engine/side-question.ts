import { CancelledError } from "@zundra/system/limits";
import type { RuntimeEvent, SideAnswer, SideQuestionInput } from "../contracts/runtime-contract.ts";
import type { EngineRuntime } from "./engine-runtime.ts";
import { forgetHomes } from "./home/private-files.ts";
import { turnBeside } from "./turn-beside.ts";

export interface SideQuestionListeners {
  signal: AbortSignal;
  onDelta: (text: string) => void;
  onThoughtDelta: (text: string) => void;
}

type Completed = Extract<RuntimeEvent, { type: "completed" }>;

const mark = "side-";

/** Removes what a killed program has left of its answers. None may be under way. */
export const forgetSideQuestions = (home: string): Promise<void> =>
  forgetHomes(home, (id) => id.startsWith(mark));

/** Has the engine answer beside all chats, without tools. `runtime` is for this question alone. */
export async function answerBeside(
  runtime: EngineRuntime,
  home: string,
  { cwd, scope, model, effort, prompt, googleAccountId }: SideQuestionInput,
  { signal, onDelta, onThoughtDelta }: SideQuestionListeners,
): Promise<SideAnswer> {
  signal.throwIfAborted();
  const chatId = `${mark}${crypto.randomUUID()}`;
  const answer: SideAnswer = { text: "" };
  const ended = new Promise<Completed>((end) => {
    runtime.onEvent((event) => {
      if (event.type === "completed") end(event);
      if (event.type === "session-info") answer.title = event.title;
      if (event.type !== "delta") return;
      if (event.kind === "text") {
        answer.text += event.delta;
        onDelta(event.delta);
      } else onThoughtDelta(event.delta);
    });
  });
  const input = turnBeside({
    chatId,
    cwd,
    model,
    effort,
    prompt,
    ...(scope && { scope }),
    ...(googleAccountId !== undefined && { googleAccountId }),
    toolsDisabled: true,
  });
  const cancel = () => void runtime.cancel(chatId);
  signal.addEventListener("abort", cancel, { once: true });
  try {
    await runtime.send(input);
    const { status, usage } = await ended;
    if (signal.aborted) throw new CancelledError("The side question was cancelled.");
    if (status !== "completed") throw new Error("The side question did not complete.");
    return { ...answer, usage };
  } finally {
    signal.removeEventListener("abort", cancel);
    await runtime.stop();
    await forgetHomes(home, (id) => id === chatId);
  }
}
