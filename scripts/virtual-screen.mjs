import { spawn } from "node:child_process";

/**
 * Calls `use` with an environment in which windows open on a screen of their own, with a window
 * manager, so that tests neither need nor disturb the user's. Elsewhere than on Linux the real one
 * serves.
 */
export async function onVirtualScreen(use) {
  if (process.platform !== "linux") return use(process.env);
  const screen = spawn("Xvfb", ["-displayfd", "3", "-screen", "0", "1920x1080x24"], {
    stdio: ["ignore", "ignore", "ignore", "pipe"],
  });
  const number = await new Promise((resolve, reject) => {
    screen.stdio[3].once("data", (data) => resolve(String(data).trim()));
    screen.once("error", reject);
    screen.once("exit", () => reject(new Error("The virtual screen did not start.")));
  });
  const env = { ...process.env, DISPLAY: `:${number}` };
  const manager = spawn("openbox", [], { stdio: "ignore", env });
  try {
    return await use(env);
  } finally {
    manager.kill();
    screen.kill();
  }
}
