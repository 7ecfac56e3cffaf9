import { isExecutable } from "@zundra/gateway/executables";
import { readOrBeginAnew } from "@zundra/system/damaged-file";
import { readJsonState } from "@zundra/system/json-state";
import { atomicJson } from "@zundra/system/replace-file";
import * as z from "zod";
import { isHalfThere } from "./bring-back.ts";
import type { Installation } from "./installation.ts";
import { targetIds } from "./targets.ts";

const text = z.string();
const manager = { prefix: text, manager: text, managerIdentity: text, packageRoot: text };
/** Only package managers take a tool away before the new one is there. */
const schema = z.array(
  z.object({
    id: z.enum(targetIds),
    path: text,
    launcher: text,
    identity: text,
    version: text,
    origin: z.discriminatedUnion("source", [
      z.object({ ...manager, source: z.literal("npm"), packageName: text }),
      z.object({
        ...manager,
        source: z.literal("homebrew"),
        brewKind: z.enum(["cask", "formula"]),
        brewName: text,
      }),
    ]),
  }),
);

/** Remembers what is being replaced, so that the next run can bring it back after a power cut. */
export class UnfinishedUpdates {
  readonly #path: string;
  readonly #onProblem: (error: unknown) => void;

  constructor(path: string, onProblem: (error: unknown) => void) {
    this.#path = path;
    this.#onProblem = onProblem;
  }

  all(): Installation[] {
    return readOrBeginAnew(this.#path, this.#onProblem, () =>
      readJsonState(this.#path, { empty: () => [], accept: (value) => schema.parse(value) }),
    );
  }

  begin(installation: Installation): void {
    const { data } = schema.safeParse([installation]);
    if (data) atomicJson(this.#path, [...this.#allBut(installation), ...data]);
  }

  /** Forgets a tool that is back, or that the user has removed since. */
  settle(installation: Installation): void {
    const { launcher } = installation;
    try {
      if (launcher !== null && !isExecutable(launcher) && isHalfThere(installation)) return;
      const others = this.#allBut(installation);
      if (others.length < this.all().length) atomicJson(this.#path, others);
    } catch (error) {
      // On a full disk it is looked at once more by the next run.
      this.#onProblem(error);
    }
  }

  #allBut({ id }: Installation): Installation[] {
    return this.all().filter((other) => other.id !== id);
  }
}
