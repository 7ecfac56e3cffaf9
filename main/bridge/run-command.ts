import { SECRET_PATTERN } from "@zundra/protocol/secrets";
import { launch, type LaunchOptions } from "@zundra/system/owned-process";
import { BridgeError } from "./context.ts";
import { gitEnvironment } from "../workbench/git/git.ts";

const longestOutput = 256 * 1024;

export interface CommandResult {
  /** Null when a signal ended it. */
  exitCode: number | null;
  output: string;
  truncated: boolean;
}

/** Of this program's own environment, so much reaches what the service asks for. */
const passedOn =
  /^(?:PATH|HOME|USERPROFILE|TMPDIR|TEMP|SystemRoot|GIT_(?:CONFIG_(?:COUNT|KEY_\d+|VALUE_\d+)|TERMINAL_PROMPT|ASKPASS))$/i;

export const commandEnvironment = (): Record<string, string | undefined> =>
  Object.fromEntries(Object.entries(gitEnvironment()).filter(([name]) => passedOn.test(name)));

/**
 * Runs a program without any shell, and gives the beginning of what it printed, without lines that hold secrets.
 * When the signal fires it is ended with all that it has started, and that is its result.
 */
export async function runCommand(
  program: string,
  args: readonly string[],
  options: Pick<LaunchOptions, "cwd" | "env" | "isCommandLine"> & { signal: AbortSignal },
): Promise<CommandResult> {
  const { signal, ...launching } = options;
  signal.throwIfAborted();
  const stopTimes = { terminate: 1000, streams: 200 };
  const child = launch(program, args, { ...launching, stopTimes });
  child.stdin.end();
  const chunks: Buffer[] = [];
  let size = 0;
  const keep = (chunk: Buffer) => {
    if (size < longestOutput) chunks.push(chunk.subarray(0, longestOutput - size));
    size += chunk.length;
  };
  child.stdout.on("data", keep);
  child.stderr.on("data", keep);
  const stop = () => void child.stop().catch(() => {});
  signal.addEventListener("abort", stop);
  try {
    // What has left the program's group may hold its output open; the program itself is done.
    await child.ended.catch(() => {});
    const { code, error } = await child.exited;
    if (error) throw new BridgeError("unavailable", { cause: error });
    const output = withoutSecrets(Buffer.concat(chunks).toString());
    return { exitCode: code, output, truncated: size > longestOutput };
  } finally {
    signal.removeEventListener("abort", stop);
  }
}

const withoutSecrets = (text: string): string =>
  text
    .split(/\r?\n/)
    .map((line) => (SECRET_PATTERN.test(line) ? "[sensitive output redacted]" : line))
    .join("\n");
