/**
 * For Node when it runs the main process. By default it copies up to 16 MB of new objects at a time, and
 * nothing else goes on meanwhile: opening a long chat then holds all windows up for several frames.
 */
export const programFlags = ["--max-semi-space-size=2"];

/**
 * Passes on what asks a command to end. On Windows the terminal has asked the program, too, and a signal from us would
 * end it before it has saved anything.
 */
export function endWithUs(programOf) {
  for (const signal of ["SIGINT", "SIGTERM"]) {
    process.on(signal, () => process.platform !== "win32" && programOf()?.kill(signal));
  }
}

/** Whoever starts the program from its sources hears of every failure in the terminal. */
export const programEnvironment = { ZUNDRA_TELL_FAILURES: "1" };
