import type { Families } from "../workbench.ts";

/** Members that belong together, and what they have to do with the others. */
export interface Family<Name extends keyof Families> {
  /**
   * How each member is made: when it is first asked for, so that no order has to be kept. Two that need each other
   * reach at least one way through a function: `() => all.peers`.
   */
  make: { [Member in Name]: (all: Families) => Families[Member] };
  /**
   * Called once all are made: for what it hears of others (`turns.onEnded`), its end (`ending.add`), and its share in
   * a chat that is deleted (`chats.addCompanion`).
   */
  join?: (all: Families) => void;
}

type MembersOf<Any> = Any extends Family<infer Name> ? Name : never;

/** Makes all members, then lets the families join in their order. */
export function bringTogether<Each extends Family<never>>(
  families: readonly Each[],
): Pick<Families, MembersOf<Each>> {
  const all = {} as Families;
  for (const { make } of families) {
    for (const [name, makeMember] of Object.entries<(all: Families) => unknown>(make)) {
      makeWhenAsked(all, name, () => makeMember(all));
    }
  }
  // Reading each makes them all.
  Object.values(all);
  for (const { join } of families) join?.(all);
  return all;
}

function makeWhenAsked(all: object, name: string, make: () => unknown): void {
  const define = (property: PropertyDescriptor) =>
    Object.defineProperty(all, name, { ...property, enumerable: true, configurable: true });
  const refuse = () => {
    throw new Error(`"${name}" is needed to make itself. Reach it through a function.`);
  };
  define({
    get: () => {
      define({ get: refuse });
      const value = make();
      define({ value });
      return value;
    },
  });
}
