import { resolveNativeAutoEffort } from "@zundra/gateway/model-routing";
import type { DraftInput, SideAnswer, SideQuestionInput } from "../contracts/runtime-contract.ts";
import type { ClaudeResult } from "./claude-news.ts";
import { ClaudeProcess, resultError } from "./claude-process.ts";
import type { ClaudeLauncher } from "./launcher.ts";
import { modelArguments } from "./turn-arguments.ts";

export interface SideQuestionHearer {
  signal: AbortSignal;
  onDelta?: (text: string) => void;
  onThoughtDelta?: (text: string) => void;
}

/** One answer from a Claude Code without tools, which keeps nothing. */
export async function askSideQuestion(
  launcher: ClaudeLauncher,
  { cwd, model, effort, prompt, requireSuccessfulResult }: SideQuestionInput,
  { signal, onDelta, onThoughtDelta }: SideQuestionHearer,
): Promise<SideAnswer> {
  signal.throwIfAborted();
  const claude = await launcher.open();
  const wished = effort === "auto" ? resolveNativeAutoEffort({ promptText: prompt }) : effort;
  const args = [
    ...modelArguments(model, wished, claude.folders, launcher.isNative),
    "--tools",
    "",
    "--no-session-persistence",
  ];
  const start = await launcher.start(claude, args, cwd);
  signal.throwIfAborted();

  let text = "";
  let thought = "";
  let result: ClaudeResult | undefined;
  const add = (delta: string) => {
    text += delta;
    onDelta?.(delta);
  };
  const process = new ClaudeProcess(start, (news) => {
    if (news.type === "piece" && news.kind === "text") add(news.text);
    if (news.type === "piece" && news.kind === "reasoning") {
      thought += news.text;
      onThoughtDelta?.(news.text);
    }
    if (news.type !== "result") return;
    result = news;
    if (!text && !news.isError && news.text) add(news.text);
  });
  const stop = () => void process.stop().catch(() => {});
  signal.addEventListener("abort", stop, { once: true });
  process.say(prompt);
  process.closeInput();
  const { code, error } = await process.ended;
  signal.removeEventListener("abort", stop);
  signal.throwIfAborted();
  if (requireSuccessfulResult) checkSuccess(result, code);
  if (error || result?.isError) throw new Error(error ?? resultError(result, code));
  if (code !== 0 && !text) throw new Error(`Claude Code exited with code ${code}.`);
  return { text, ...(thought && { thought }), usage: result?.usage };
}

/** The tool has no field for a schema, so the answer's form stands below the data. */
export function draftQuestion({ cwd, model, system, schema, data }: DraftInput): SideQuestionInput {
  const form = `Return JSON matching this schema: ${JSON.stringify(schema)}`;
  return {
    cwd,
    model,
    effort: "low",
    prompt: `${system}\n\n${data}\n${form}`,
    nativeAccount: true,
    requireSuccessfulResult: true,
  };
}

function checkSuccess(result: ClaudeResult | undefined, code: number | null): void {
  if (result && (result.isError || result.subtype !== "success")) {
    throw new Error("The execution prompt could not be prepared.");
  }
  if (!result || code !== 0) {
    throw new Error("The execution prompt did not finish successfully.");
  }
}
