import { run } from "@zundra/system/run";

/** What one of the system's own tools prints; nothing where it isn't there, fails or takes too long. */
export async function askSystem(
  file: string,
  args: readonly string[],
  timeoutMs: number,
): Promise<string> {
  try {
    const options = { env: process.env, timeoutMs, maximumBytes: 4 * 1024 * 1024 };
    const { code, stdout } = await run(file, args, options);
    return code === 0 ? stdout.toString() : "";
  } catch {
    return "";
  }
}
