import type {
  DraftChanges,
  DraftEntry,
  DraftProblem,
  DraftSnapshot,
} from "@zundra/protocol/records/drafts";
import { applyChange } from "@zundra/protocol/text-change";
import type { Clock } from "@zundra/system/clock";
import * as z from "zod";

/** Every key press is an edit, and writing megabytes of drafts takes a good part of a second. */
const gatherMs = 500;

const changesSchema = z.object({
  currentKey: z.string(),
  keys: z.array(z.string()),
  /** The store checks them whole. */
  changed: z.array(z.looseObject({ key: z.string() })),
  knownAttachmentIds: z.array(z.string()).optional(),
  texts: z
    .array(
      z.object({
        key: z.string(),
        before: z.number(),
        at: z.number(),
        removed: z.number(),
        inserted: z.string(),
      }),
    )
    .optional(),
  fields: z.record(z.string(), z.string().nullable()).optional(),
  atOnce: z.boolean().optional(),
});

interface Waiting {
  saved: (problems: DraftProblem[]) => void;
  failed: (error: unknown) => void;
}

export interface GatheredDraftsOptions {
  /** What is on the disk. */
  drafts: DraftSnapshot;
  /** Gives what of them couldn't be written. */
  write: (drafts: DraftSnapshot) => DraftProblem[];
  clock: Clock;
}

/** The drafts of one window, as its page tells them edit by edit. They go to the disk together. */
export class GatheredDrafts {
  readonly #options: GatheredDraftsOptions;
  #drafts: DraftSnapshot;
  #waiting: Waiting[] = [];
  #cancelWrite = () => {};
  /** Nobody may ask again: the page may be gone, or its account. */
  #hasFailed = false;

  constructor(options: GatheredDraftsOptions) {
    this.#options = options;
    this.#drafts = options.drafts;
  }

  /** Resolves when the edit is on the disk, but for what comes back. */
  change(changes: DraftChanges): Promise<DraftProblem[]> {
    this.#drafts = changedDrafts(this.#drafts, changes);
    return new Promise((saved, failed) => {
      const isFirst = this.#waiting.push({ saved, failed }) === 1;
      if (changes.atOnce) this.flush();
      else if (isFirst) {
        this.#cancelWrite = this.#options.clock.after(gatherMs, () => this.flush());
      }
    });
  }

  /** Something else has changed what is on the disk. */
  replace(drafts: DraftSnapshot): void {
    this.#drafts = drafts;
  }

  /** Writes at once what isn't on the disk. How it went is told to whoever made the edits. */
  flush(): void {
    if (this.#waiting.length === 0 && !this.#hasFailed) return;
    this.#cancelWrite();
    const waiting = this.#waiting;
    this.#waiting = [];
    try {
      const problems = this.#options.write(this.#drafts);
      this.#hasFailed = false;
      for (const { saved } of waiting) saved(problems);
    } catch (error) {
      this.#hasFailed = true;
      for (const { failed } of waiting) failed(error);
    }
  }
}

/** The drafts after an edit; fails when it relies on something that never came here. */
export function changedDrafts(drafts: DraftSnapshot, changes: DraftChanges): DraftSnapshot {
  const checked = changesSchema.parse(changes);
  const { currentKey, keys, changed, texts = [], knownAttachmentIds, fields } = checked;
  const entries = new Map(drafts.entries.map((entry) => [entry.key, entry]));
  for (const entry of changed) entries.set(entry.key, entry as unknown as DraftEntry);
  for (const { key, before, ...change } of texts) {
    const entry = entries.get(key);
    if (entry?.draft.length !== before) throw new Error(`A text of the draft "${key}" is missing.`);
    entries.set(key, { ...entry, draft: applyChange(entry.draft, change) });
  }
  return {
    currentKey,
    entries: keys.map((key) => {
      const entry = entries.get(key);
      if (!entry) throw new Error(`The draft "${key}" never came here.`);
      return entry;
    }),
    knownAttachmentIds: knownAttachmentIds ?? drafts.knownAttachmentIds ?? [],
    fields: withFields(drafts.fields, fields),
  };
}

/** What was changed last stands last. */
function withFields(
  fields: DraftSnapshot["fields"] = {},
  changes: DraftChanges["fields"] = {},
): Record<string, string> {
  const kept = Object.entries(fields).filter(([name]) => !Object.hasOwn(changes, name));
  const given = Object.entries(changes).flatMap(([name, value]) =>
    value === null ? [] : [[name, value] as const],
  );
  return Object.fromEntries([...kept, ...given]);
}
