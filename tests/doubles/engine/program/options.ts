import { Fault, RpcError } from "./record.ts";

interface Choice {
  value: string;
  name: string;
}

const choices = (values: string[]): Choice[] => values.map((value) => ({ value, name: value }));

/** The model is only one of those that the program has: it must stand in for all others. */
const offered = {
  mode: choices(["default", "accept-edits"]),
  model: [
    { group: "gemini-4", name: "Gemini 4", options: choices(["gemini-4-hydrogen"]) },
    { group: "gemini-3", name: "Gemini 3", options: choices(["gemini-3.8-flash"]) },
  ],
  thought_level: choices(["low", "medium", "high"]),
};

export const firstOptions: Record<string, string> = {
  mode: "default",
  model: "gemini-4-hydrogen",
  thought_level: "medium",
};

export function describeOptions(current: Record<string, string>): object[] {
  return Object.entries(offered).map(([id, options]) => ({
    id,
    name: id,
    type: "select",
    currentValue: current[id],
    options,
  }));
}

/** Sets one option. The program sets only what differs, and only to what is offered. */
export function choose(current: Record<string, string>, id: string, value: unknown): void {
  const options = offered[id as keyof typeof offered];
  if (!options) throw new Fault(`There is no option ${id}`);
  const values = options.flatMap((entry) => ("options" in entry ? entry.options : [entry]));
  if (!values.some((choice) => choice.value === value)) {
    throw new Fault(`${id} can't be ${String(value)}`);
  }
  if (current[id] === value) throw new Fault(`${id} is ${String(value)} already`);
  current[id] = String(value);
}

export const refusedOption = () => new RpcError(-32602, "this value is refused");
