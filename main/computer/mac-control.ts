import { runHelper } from "./ask-helper.ts";
import type { DesktopControl } from "./desktop-control.ts";

const words = {
  timeout: "Computer control timed out.",
  exit: "Helper exited",
  invalid: "Invalid JSON from computer-control helper.",
};

/** Works on the desktop of macOS through a native helper, which may be built while the program runs. */
export const macControl = (findHelper: () => string | undefined): DesktopControl => ({
  platform: "darwin",
  isReady: () => findHelper() !== undefined,
  async ask(args, input, signal) {
    const helper = findHelper();
    if (helper === undefined) throw new Error("Native computer-control helper is unavailable.");
    return runHelper(helper, { args, input, signal, words });
  },
});
