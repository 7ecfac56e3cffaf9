import { randomUUID } from "node:crypto";
import { lstatSync } from "node:fs";
import { uptime } from "node:os";
import { join } from "node:path";
import { uiVersionSchema } from "@zundra/protocol/ui-bundle";
import { readCheckedFile } from "@zundra/system/read-file";
import { replaceFile } from "@zundra/system/replace-file";
import * as z from "zod";

const stateSchema = z.object({
  version: z.literal(1),
  /** Decides by chance, and always the same way, whether a release comes here early. */
  device: z.string(),
  /** Never loaded or fetched again. */
  broken: z.array(uiVersionSchema).max(4096),
  /** Waits to be shown. */
  prepared: z.optional(uiVersionSchema),
  /** Has proved itself last. */
  confirmed: z.optional(uiVersionSchema),
  /** Had proved itself before. */
  previous: z.optional(uiVersionSchema),
  /** Of all that were ever fetched. */
  highest: z.optional(uiVersionSchema),
  /** Has to prove itself. */
  trial: z
    .object({
      bundle: uiVersionSchema,
      /** Runs that showed it, and crashes of its page. */
      attempts: z.int().min(1),
      /** The run that shows it. */
      process: z.string(),
      /** When that run began to, in milliseconds since 1970. */
      startedAt: z.number().optional(),
    })
    .optional(),
});
export type BundleState = z.infer<typeof stateSchema>;

const longestState = 1024 * 1024;
/** After this many attempts that came to nothing, it is the page's fault. */
export const mostAttempts = 2;

/** The file that remembers which pages are good. Nothing of it is kept in memory. */
export class BundleStateFile {
  readonly #path: string;

  constructor(folder: string) {
    this.#path = join(folder, "current.json");
  }

  /** Fails for a file that somebody else has changed, which stays as it is. */
  read(): BundleState {
    if (!lstatSync(this.#path, { throwIfNoEntry: false })) {
      const state: BundleState = { version: 1, device: randomUUID(), broken: [] };
      this.save(state);
      return state;
    }
    const { bytes } = readCheckedFile(this.#path, { maximumBytes: longestState, ownerOnly: true });
    return stateSchema.parse(JSON.parse(bytes.toString()));
  }

  save(state: BundleState): void {
    replaceFile(this.#path, JSON.stringify(state));
  }
}

/** Puts a version out of use; what was good before it takes its place. */
export function withoutBroken(state: BundleState, version: string): BundleState {
  const { prepared, trial, confirmed, previous, ...rest } = state;
  const isConfirmed = confirmed === version;
  const good = isConfirmed ? previous : confirmed;
  const before = isConfirmed ? undefined : previous;
  return {
    ...rest,
    broken: [...new Set([...state.broken, version])],
    ...(prepared !== undefined && prepared !== version && { prepared }),
    ...(trial && trial.bundle !== version && { trial }),
    ...(good !== undefined && { confirmed: good }),
    ...(before !== undefined && { previous: before }),
  };
}

/** Begins the trial of a version, or goes on with it in another run. */
export function withTrial(
  state: BundleState,
  bundle: string,
  run: string,
  now: number,
): BundleState {
  const { prepared, ...rest } = state;
  const { trial } = state;
  const failed = trial && !wasCutOff(trial.startedAt, now) ? trial.attempts : 0;
  return {
    ...rest,
    ...(prepared !== undefined && prepared !== bundle && { prepared }),
    trial: { bundle, attempts: failed + 1, process: run, startedAt: now },
  };
}

/** The computer has started since: whatever ended the run, it need not have been its page. */
export const wasCutOff = (startedAt: number | undefined, now: number): boolean =>
  startedAt !== undefined && now - startedAt > uptime() * 1000;

/** The run ended in order before its page could prove itself: that is as little its fault as a power cut. */
export const withoutBlame = (state: BundleState): BundleState => ({
  ...state,
  ...(state.trial && { trial: { ...state.trial, startedAt: 0 } }),
});

/** The version on trial has proved itself. */
export function withConfirmed(state: BundleState, version: string): BundleState {
  const { trial: _trial, confirmed, ...rest } = state;
  const before = confirmed === version ? state.previous : confirmed;
  return { ...rest, confirmed: version, ...(before !== undefined && { previous: before }) };
}
