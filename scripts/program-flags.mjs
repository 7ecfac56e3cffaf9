/**
 * For Node when it runs the main process. By default it copies up to 16 MB of new objects at a time, and
 * nothing else goes on meanwhile: opening a long chat then holds all windows up for several frames.
 */
export const programFlags = ["--max-semi-space-size=2"];

/** Whoever starts the program from its sources hears of every failure in the terminal. */
export const programEnvironment = { ZUNDRA_TELL_FAILURES: "1" };
