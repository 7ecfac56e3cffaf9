import { execFile, spawn } from "node:child_process";

/** Runs a tool of the system to its end. Gives its output; fails with what it said. */
export function runTool(file: string, args: readonly string[]): Promise<string> {
  return new Promise((resolve, reject) => {
    execFile(file, args, { timeout: 30_000 }, (error, stdout, stderr) => {
      if (!error) resolve(stdout);
      else if ((error as NodeJS.ErrnoException).code === "ENOENT") {
        reject(new Error(`This system has no \`${file}\`.`));
      } else reject(new Error(stderr.trim() || error.message));
    });
  });
}

/** Starts something that goes on without us. */
export function startTool(file: string, args: readonly string[]): void {
  const child = spawn(file, args, { detached: true, stdio: "ignore" });
  child.on("error", () => {});
  child.unref();
}
