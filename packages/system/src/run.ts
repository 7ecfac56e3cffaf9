import { withLimits } from "./limits.ts";
import { launch, type LaunchOptions, type ProcessEnd } from "./owned-process.ts";

export interface RunOptions extends LaunchOptions {
  /** What the program reads on its input, which is closed after it. */
  input?: string | Uint8Array;
  timeoutMs: number;
  /** Of both outputs together. */
  maximumBytes: number;
  signal?: AbortSignal | undefined;
}

export interface RunResult extends ProcessEnd {
  stdout: Buffer;
  stderr: Buffer;
}

export class OutputTooLongError extends Error {
  override name = "OutputTooLongError";
}

/**
 * Runs a program to its end and gives what it printed, whatever its exit code. Fails when it can't
 * be started, prints too much, is cancelled or out of time; by then all of it has been stopped.
 */
export async function run(
  file: string,
  args: readonly string[],
  options: RunOptions,
): Promise<RunResult> {
  options.signal?.throwIfAborted();
  // Nobody reads slowly here, so whoever still holds the output after a moment is none of ours.
  const program = launch(file, args, {
    ...options,
    stopTimes: { streams: 50, ...options.stopTimes },
  });
  program.stdin.end(options.input);
  try {
    return await withLimits(
      { ...options, timeoutMessage: `${file} did not finish in time.` },
      async () => {
        const stdout: Buffer[] = [];
        const stderr: Buffer[] = [];
        let space = options.maximumBytes;
        const tooLong = new Promise<never>((_resolve, reject) => {
          const keepIn = (chunks: Buffer[]) => (chunk: Buffer) => {
            space -= chunk.length;
            if (space >= 0) chunks.push(chunk);
            else reject(new OutputTooLongError(`${file} printed too much.`));
          };
          program.stdout.on("data", keepIn(stdout));
          program.stderr.on("data", keepIn(stderr));
        });
        await program.started;
        // Something that left the program's group may keep running; the program itself is done.
        await Promise.race([tooLong, program.ended.catch(() => {})]);
        const end = await program.exited;
        return { ...end, stdout: Buffer.concat(stdout), stderr: Buffer.concat(stderr) };
      },
    );
  } catch (error) {
    await program.stop().catch(() => {});
    throw error;
  }
}
