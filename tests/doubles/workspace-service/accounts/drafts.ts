import { createHash } from "node:crypto";
import { draftEntrySchema, type DraftEntry } from "@zundra/protocol/records/drafts";
import * as z from "zod/mini";
import { Refusal } from "../transport/refusal.ts";
import { route } from "../transport/route.ts";
import type { ServiceTime } from "../transport/service-time.ts";

interface Cell {
  id: string;
  updatedAt: string;
  origin?: string;
  /** Nothing for a draft that was deleted. */
  entry: DraftEntry | null;
}

interface Operation {
  id: string;
  key: string;
  baseUpdatedAt?: string | undefined;
  entry: DraftEntry | null;
}

const maximumCells = 1000;
const maximumBytes = 491_520;
const deletedForMs = 30 * 24 * 3_600_000;

/** What an account's devices are typing: one cell a draft. */
export class Drafts {
  #cells = new Map<string, Cell>();
  readonly #time: ServiceTime;
  readonly #changed: () => void;

  constructor(time: ServiceTime, changed: () => void) {
    this.#time = time;
    this.#changed = changed;
  }

  get cells(): Cell[] {
    const now = this.#time.now();
    return [...this.#cells.values()].filter(
      ({ entry, updatedAt }) => entry || Date.parse(updatedAt) > now - deletedForMs,
    );
  }

  hasTextFor(chatId: string): boolean {
    return this.cells.some(({ entry }) => entry?.selected === chatId && entry.draft.trim() !== "");
  }

  /** Takes all operations, or none. */
  change(origin: string, operations: readonly Operation[]): void {
    const before = new Map(this.#cells);
    for (const operation of operations) this.#apply(origin, operation);
    const isFull = this.cells.filter(({ entry }) => entry).length > maximumCells;
    if (isFull) {
      this.#cells = before;
      throw new Refusal(409, "draft_limit");
    }
    if ([...this.#cells].some(([id, cell]) => before.get(id) !== cell)) this.#changed();
  }

  #apply(origin: string, { id, baseUpdatedAt, entry }: Operation): void {
    const known = this.#cells.get(id);
    const isSame = known && JSON.stringify(known.entry) === JSON.stringify(entry);
    if (isSame) return;
    const isNext = !known || known.updatedAt === baseUpdatedAt || known.origin === origin;
    // Somebody else has written in between: no text is lost, whoever comes last.
    if (!isNext && !entry) return;
    if (!isNext && known.entry?.draft.trim()) this.#keepDisplaced(known, known.entry);
    this.#set(id, origin, entry);
  }

  /** One cell for each device, so that two people who type at once leave two texts and not two hundred. */
  #keepDisplaced({ id, origin = "" }: Cell, entry: DraftEntry): void {
    const hash = createHash("sha256").update(`displaced/${id}/${origin}`).digest("hex");
    const key = `${entry.key.split(":")[0]}:new:recovered-${hash.slice(0, 24)}`;
    this.#set(hash, origin, { ...entry, key, selected: null });
  }

  #set(id: string, origin: string, entry: DraftEntry | null): void {
    const updatedAt = this.#time.later(this.#cells.get(id)?.updatedAt ?? "");
    this.#cells.set(id, { id, updatedAt, origin, entry });
  }
}

const draftChange = z.strictObject({
  origin: z.string().check(z.minLength(1), z.maxLength(192)),
  operations: z
    .array(
      z.strictObject({
        id: z.string().check(z.regex(/^\w{64}$/)),
        key: z.string(),
        baseUpdatedAt: z.optional(z.string()),
        entry: z.nullable(draftEntrySchema),
      }),
    )
    .check(z.minLength(1)),
});

const savedDraft = z.strictObject({
  key: z.string(),
  selected: z.nullable(z.string()),
  draft: z.string(),
  attachments: z.array(z.unknown()),
});
const savedDrafts = z.strictObject({
  currentKey: z.string(),
  entries: z.union([z.array(savedDraft), z.record(z.string(), savedDraft)]),
});

export const draftRoutes = [
  route("GET /v1/workspace/drafts", {}, ({ account }) =>
    account.features.draftPatch
      ? { version: 2, cells: account.drafts.cells }
      : { entries: account.oldDrafts },
  ),
  route("PATCH /v1/workspace/drafts", { body: draftChange }, ({ account, body }) => {
    const isTooLarge =
      body.operations.length > 100 || Buffer.byteLength(JSON.stringify(body)) > maximumBytes;
    if (isTooLarge) throw new Refusal(413, "draft_request_too_large");
    account.drafts.change(body.origin, body.operations);
    return { version: 2, cells: account.drafts.cells };
  }),
  route("PUT /v1/workspace/drafts", { body: savedDrafts }, ({ account, body }) => {
    account.oldDrafts = body.entries;
    account.pages.changed();
  }),
];
