import { spawn } from "node:child_process";
import { availableParallelism, totalmem } from "node:os";

/** A test mostly waits for its browser, agent and program. They want about 3 GB between them. */
export const mostScreens = Math.floor(
  Math.max(1, Math.min(availableParallelism() - 2, totalmem() / 3e9)),
);

/**
 * Calls `use` with an environment in which windows open on a screen of their own, with a window
 * manager, so that tests neither need nor disturb the user's. Elsewhere than on Linux the real one
 * serves. Of several screens, `ZUNDRA_TEST_SCREENS` has all names.
 */
export async function onVirtualScreen(use, count = 1) {
  if (process.platform !== "linux") return use(process.env);
  const screens = await Promise.all(Array.from({ length: count }, openScreen));
  const names = screens.map(({ name }) => name);
  try {
    return await use({
      ...process.env,
      DISPLAY: names[0],
      ZUNDRA_TEST_SCREENS: names.join(" "),
    });
  } finally {
    for (const { close } of screens) close();
  }
}

async function openScreen() {
  const screen = spawn("Xvfb", ["-displayfd", "3", "-screen", "0", "1920x1080x24"], {
    stdio: ["ignore", "ignore", "ignore", "pipe"],
  });
  const number = await new Promise((resolve, reject) => {
    screen.stdio[3].once("data", (data) => resolve(String(data).trim()));
    screen.once("error", reject);
    screen.once("exit", () => reject(new Error("The virtual screen did not start.")));
  });
  const name = `:${number}`;
  const manager = spawn("openbox", [], {
    stdio: "ignore",
    env: { ...process.env, DISPLAY: name },
  });
  const close = () => {
    manager.kill();
    screen.kill();
  };
  return { name, close };
}
