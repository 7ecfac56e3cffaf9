import { isRecord, textOf } from "@zundra/protocol/values";

export type InferenceStage =
  | "created"
  | "resolve-runtime"
  | "prepare-account-and-tools"
  | "stage-native-input"
  | "start-native-step"
  | "waiting-native-step";

/** How far an inference has come, and why it failed, without a word of what was asked or answered. */
export interface InferenceDiagnostics {
  stage: InferenceStage;
  requests: number;
  toolCalls: number;
  streamedDeltas: number;
  catalogReads?: number;
  functionNames?: string[];
  assistantCatalogPresent?: boolean;
  assistantDispatchNames?: string[];
  error?: InferenceFailure;
}

export interface InferenceFailure {
  name: string;
  code?: string;
  rpcCode?: number;
  method?: string;
  setupMessage?: string;
  frames: string[];
  flags: Record<string, boolean>;
}

const words = [
  "model",
  "account",
  "permission",
  "tool",
  "runtime",
  "session",
  "file",
  "format",
  "schema",
  "undefined",
  "JSON",
];
const assistantTool = "remember_playbook";

export function describeFailure(error: unknown, stage: InferenceStage): InferenceFailure {
  const { name, message, stack = "" } = error instanceof Error ? error : new Error(String(error));
  const { code, method } = isRecord(error) ? error : ({} as Record<string, unknown>);
  const setup = message.replaceAll(/session\/(?=new|resume|prompt)/g, "session_");
  const isHarmless =
    /^[A-Za-z0-9 _'().,:;-]{1,220}$/.test(setup) && !/[A-Za-z0-9_-]{24}/.test(setup);
  const frames = stack
    .split("\n")
    .filter((line) => /^\s+at /.test(line))
    .slice(0, 4)
    .map((line) => /^\s+at (?:async )?(?:new )?([\w.$#<>]+) \(/.exec(line)?.[1] ?? "native_setup");
  return {
    name,
    ...(/^[a-z0-9_]{1,100}$/.test(message) && { code: message }),
    ...(typeof code === "number" && { rpcCode: code }),
    ...(/^[a-z]+(?:\/[a-z]+)*$/.test(textOf(method)) && { method: textOf(method) }),
    ...(stage === "start-native-step" && isHarmless && { setupMessage: setup }),
    frames,
    flags: Object.fromEntries(
      words.map((word) => [word, message.toLowerCase().includes(word.toLowerCase())]),
    ),
  };
}

/** Whether the user's assistant is among the tools, and how an agent that writes code calls it. */
export function describeTools(tools: readonly { name: string; description: string }[]) {
  const texts = tools.map(({ name, description }) => `${name}\n${description}`);
  const calls = tools.flatMap(({ description }) =>
    [...description.matchAll(/([\w-]+)\(/g)].flatMap(([, name = ""]) =>
      name.endsWith(assistantTool) ? [name] : [],
    ),
  );
  return {
    assistantCatalogPresent: texts.some((text) => text.includes(assistantTool)),
    assistantDispatchNames: [...new Set(calls)],
  };
}
