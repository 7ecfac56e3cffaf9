/** In milliseconds: after so many, the next attempt begins. */
export const pauses = [500, 2000, 5000];

/** A broken line is told in no other way. */
export const isBreak = (error: unknown): boolean => error instanceof TypeError;
