import { cleanOutput } from "../platform/powershell.ts";
import { TimeoutError } from "@zundra/system/limits";
import { run } from "@zundra/system/run";

/**
 * Asks the system's helper one thing: a word and what belongs to it, and for some words a record. Gives the
 * record that it answers, unchecked.
 */
export type AskHelper = (
  args: readonly string[],
  input?: object,
  signal?: AbortSignal,
) => Promise<unknown>;

export interface HelperWords {
  timeout: string;
  /** Stands before the exit status. */
  exit: string;
  invalid: string;
}

export interface HelperRun {
  args: readonly string[];
  input?: object | undefined;
  signal?: AbortSignal | undefined;
  env?: NodeJS.ProcessEnv;
  words: HelperWords;
}

const timeoutMs = 30_000;
/** A picture of a large window, as text. */
const maximumBytes = 96 * 1024 * 1024;
/** A stop is felt at once: whoever doesn't obey it is killed. */
const stopTimes = { terminate: 250 };

/** Runs a helper to its end. An answer counts whatever the exit status is. */
export async function runHelper(file: string, order: HelperRun): Promise<unknown> {
  const { args, input, signal, env = process.env, words } = order;
  const limits = { timeoutMs, maximumBytes, signal, stopTimes };
  const told = input && { input: JSON.stringify(input) };
  const { code, stdout, stderr } = await run(file, args, { env, ...limits, ...told }).catch(
    (failure: unknown) => {
      throw failure instanceof TimeoutError && !signal?.aborted
        ? new Error(words.timeout, { cause: failure })
        : failure;
    },
  );
  const output = cleanOutput(stdout.toString());
  if (output) return parse(output, words.invalid);
  if (code === 0) return {};
  throw new Error(stderr.toString().trim() || `${words.exit} (${code ?? "killed"})`);
}

function parse(output: string, problem: string): unknown {
  try {
    return JSON.parse(output);
  } catch (cause) {
    throw new Error(problem, { cause });
  }
}
