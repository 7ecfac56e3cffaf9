import { Fault } from "./record.ts";

interface Choice {
  value: string;
  name: string;
}

const choices = (values: string[]): Choice[] => values.map((value) => ({ value, name: value }));

/** The models are only some of those that the program has: they must stand in for all others. */
const offered = {
  mode: choices(["default", "accept-edits"]),
  model: [
    { group: "gemini-4", name: "Gemini 4", options: choices(["gemini-4-hydrogen"]) },
    { group: "gemini-3", name: "Gemini 3", options: choices(["gemini-3.8-flash"]) },
  ],
  thought_level: choices(["low", "medium", "high"]),
};

/** What can be chosen for a session. */
export class Options {
  readonly #current: Record<string, string>;
  readonly #set: string[] = [];

  constructor(current: Record<string, string>) {
    this.#current = current;
  }

  static first(): Record<string, string> {
    return { mode: "default", model: "gemini-4-hydrogen", thought_level: "medium" };
  }

  describe(): object[] {
    return Object.entries(offered).map(([id, options]) => ({
      id,
      name: id,
      type: "select",
      currentValue: this.#current[id],
      options,
    }));
  }

  /** The program sets only what differs, only to what is offered, and before the prompt in this order. */
  choose(id: string, value: unknown, isTurn: boolean): void {
    const options = offered[id as keyof typeof offered];
    if (!options) throw new Fault(`There is no option ${id}`);
    const values = options.flatMap((entry) => ("options" in entry ? entry.options : [entry]));
    if (!values.some((choice) => choice.value === value)) {
      throw new Fault(`${id} can't be ${String(value)}`);
    }
    if (this.#current[id] === value) throw new Fault(`${id} is ${String(value)} already`);
    const names = Object.keys(offered);
    if (!isTurn && this.#set.some((before) => names.indexOf(before) >= names.indexOf(id))) {
      throw new Fault(`${id} is set too late`);
    }
    this.#set.push(id);
    this.#current[id] = String(value);
  }
}
