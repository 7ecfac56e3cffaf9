import { spawn } from "node:child_process";

/** A tool that runs longer, in milliseconds, has become the program that it was to open. */
const patience = 5000;

/** Runs a tool of the system, which may go on without us. Fails when it soon ends with an error. */
export function runTool(
  file: string,
  args: readonly string[],
  { isQuoted = false } = {},
): Promise<void> {
  const child = spawn(file, args, {
    detached: true,
    stdio: "ignore",
    windowsHide: true,
    // Else Node quotes whole arguments, and some tools of Windows read only parts of one in quotes.
    windowsVerbatimArguments: isQuoted,
  });
  return new Promise((resolve, reject) => {
    const leave = () => {
      child.unref();
      resolve();
    };
    setTimeout(leave, patience).unref();
    child.on("error", reject);
    child.on("exit", (code) => {
      if (code === 0) resolve();
      else reject(new Error(`${file} ended with status ${code}.`));
    });
  });
}
