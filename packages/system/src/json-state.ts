import { lstatSync, readFileSync, statSync } from "node:fs";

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
  try {
    const text = readStateText(path);
    return text === undefined ? form.empty() : form.accept(JSON.parse(text));
  } catch (error) {
    throw form.problem === undefined ? error : new Error(form.problem, { cause: error });
  }
}

/** The same for what is more than JSON: the text, or nothing without a file. */
export function readStateText(path: string): string | undefined {
  if (!lstatSync(path, { throwIfNoEntry: false })) return undefined;
  // A pipe would keep the program waiting for ever.
  if (!statSync(path).isFile()) throw new Error("It is no file.");
  return readFileSync(path, "utf8");
}
