import { lstatSync, readFileSync } from "node:fs";

export interface StateForm<State> {
  /** Without a file. */
  empty: () => State;
  /** Takes what the file holds, and throws when it is of another form. */
  accept: (value: unknown) => State;
  /** Says that the file can't be read, and that it was kept: for a user who has to mend it. */
  problem?: string;
}

/**
 * Reads what the program saved as JSON. A file that can't be read stays as it is, and the failure is for
 * the user; a link that leads nowhere counts as one, since its disk may only be missing today.
 */
export function readJsonState<State>(path: string, form: StateForm<State>): State {
  if (!lstatSync(path, { throwIfNoEntry: false })) return form.empty();
  try {
    return form.accept(JSON.parse(readFileSync(path, "utf8")));
  } catch (error) {
    throw form.problem === undefined ? error : new Error(form.problem, { cause: error });
  }
}
