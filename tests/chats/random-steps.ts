import { randomInt } from "node:crypto";

export interface Chance {
  /** A whole number from 0 up to but without `limit`. */
  below(limit: number): number;
  pick<Item>(items: readonly Item[]): Item | undefined;
}

/** The same numbers for the same seed. */
export function chanceFrom(seed: number): Chance {
  let state = seed;
  const below = (limit: number) => {
    state = (Math.imul(state, 1_103_515_245) + 12_345) & 0x7fff_ffff;
    return (state >> 8) % limit;
  };
  return { below, pick: (items) => items[below(items.length)] };
}

export interface Trial {
  steps: Record<string, () => unknown>;
  /** Fails when the thing and its model differ. */
  compare: () => unknown;
  end: () => unknown;
}

/**
 * Does random steps and compares after each. They are the same in each run, so that a change answers for its
 * own faults; `ZUNDRA_NEW_SEEDS=1` looks for others. A failure names the seed: to see it again, give it as `seeds`.
 */
export async function doRandomSteps(options: {
  steps: number;
  seeds?: readonly number[];
  begin: (chance: Chance) => Trial;
}): Promise<void> {
  const isNew = process.env.ZUNDRA_NEW_SEEDS === "1";
  const newSeed = (_: unknown, index: number) =>
    isNew ? randomInt(0x7fff_ffff) : 7919 * (index + 1);
  const seeds = options.seeds ?? Array.from({ length: 20 }, newSeed);
  for (const seed of seeds) {
    const chance = chanceFrom(seed);
    const { steps, compare, end } = options.begin(chance);
    const done: string[] = [];
    try {
      for (let count = 0; count < options.steps; count += 1) {
        const [name, step] = chance.pick(Object.entries(steps)) ?? [];
        done.push(name ?? "");
        await step?.();
        await compare();
      }
    } catch (error) {
      throw new Error(`Seed ${seed}, after ${done.join(", ")}: ${String(error)}`, { cause: error });
    } finally {
      await end();
    }
  }
}
