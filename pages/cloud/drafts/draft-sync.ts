import type { DraftEntry } from "@zundra/protocol/records/drafts";
import type { CloudAccount } from "../facade-context.ts";
import { type AgreedDrafts, compareDrafts, type Differences } from "./compare-drafts.ts";
import {
  type DraftCell,
  belongsToChat,
  chatCellId,
  messageOf,
  newCellId,
  readCells,
  sharedEntry,
} from "./draft-cells.ts";
import type { WindowDrafts } from "./window-drafts.ts";

export const draftsPath = "/v1/workspace/drafts";

const mostOperations = 100;
/** Of a request, in bytes. */
const mostBytes = 491_520;
/** What a window has left behind for so long, in milliseconds, it won't send any more. */
const abandonedAfter = 60_000;

interface Operation {
  id: string;
  key: string;
  baseUpdatedAt?: string;
  entry: DraftEntry | null;
}

/** What the account's windows on this computer know of the service's drafts. */
interface WindowRecord {
  /** In milliseconds since 1970. */
  at: number;
  agreed: AgreedDrafts;
  /** What the service hasn't taken yet. */
  waiting: readonly Operation[];
}
type Records = Record<string, WindowRecord>;

const recordsName = "draftSync";
const cellsName = "draftCells";

/** It is too large, and stays so until the user shortens it. */
export const tooLarge = (message: string): Error =>
  Object.assign(new Error(message), { code: "draft_request_too_large" });

interface DraftSyncOptions {
  account: CloudAccount;
  /** The name under which this window writes; it stays over a restart. */
  origin: string;
  drafts: WindowDrafts;
  /** Other devices have changed something. */
  onNews: (news: Differences["toTake"]) => void;
}

/** Keeps a window's drafts and those of the account the same. */
export class DraftSync {
  readonly #options: DraftSyncOptions;
  #cells: readonly DraftCell[] | undefined;
  #last: Promise<unknown> = Promise.resolve();

  constructor(options: DraftSyncOptions) {
    this.#options = options;
  }

  /** All drafts of the account, as they were read last. */
  async cells(): Promise<readonly DraftCell[]> {
    const cache = await this.#options.account.client.cache;
    this.#cells ??= ((await cache.metadata(cellsName)) as DraftCell[] | undefined) ?? [];
    return this.#cells;
  }

  /** The user goes on here with a draft from elsewhere. */
  adopt(key: string, { id, updatedAt, entry }: DraftCell): Promise<void> {
    const { account, origin } = this.#options;
    return this.#inTurn(async () => {
      const cache = await account.client.cache;
      await cache.mutateMetadata<Records>(recordsName, {}, (stored) => {
        const record = stored[origin] ?? { at: 0, agreed: {}, waiting: [] };
        const agreed = { ...record.agreed, [key]: { id, updatedAt, message: messageOf(entry) } };
        stored[origin] = { ...record, agreed };
      });
      account.ensureCurrent();
    });
  }

  /** Keeps what the service doesn't have yet, so that another window can send it when this one has gone. */
  async keep(): Promise<void> {
    const cells = await this.cells();
    await this.#inTurn(() => this.#compare(cells));
  }

  async run(): Promise<void> {
    const { client } = this.#options.account;
    let cells = await this.#take(await client.request(draftsPath));
    const refused = new Set<string>();
    for (;;) {
      const batch = await this.#nextBatch(cells, refused);
      if (!batch) break;
      const answer = await client.request(draftsPath, "PATCH", batch);
      cells = await this.#take(answer);
      await this.#settle(batch, cells);
    }
    if (refused.size > 0) throw tooLarge("Draft exceeds synchronization request limit");
  }

  /** What is agreed is read, changed and written by one at a time. */
  #inTurn<Result>(work: () => Promise<Result>): Promise<Result> {
    const done = this.#last.then(work);
    this.#last = done.catch(() => undefined);
    return done;
  }

  async #take(answer: unknown): Promise<readonly DraftCell[]> {
    const { account } = this.#options;
    const cells = readCells(answer);
    account.ensureCurrent();
    this.#cells = cells;
    await (await account.client.cache).putMetadata(cellsName, cells).catch(() => undefined);
    return cells;
  }

  /** Compares, tells the page what is new, and gives what the service must hear. */
  async #compare(cells: readonly DraftCell[]): Promise<Records> {
    const { account, origin, drafts, onNews } = this.#options;
    const cache = await account.client.cache;
    const records = ((await cache.metadata(recordsName)) as Records | undefined) ?? {};
    account.ensureCurrent();
    const { entries, currentKey } = drafts;
    const { agreed = {}, waiting: before = [] } = records[origin] ?? {};
    const found = compareDrafts({ drafts: entries, agreed, cells, currentKey });
    /** The answer may have been lost: then the service knows the draft by this id. */
    const askedId = (key: string) => before.find((operation) => operation.key === key)?.id;
    const idOf = (key: string, entry: DraftEntry | null) =>
      entry && belongsToChat(entry) ? chatCellId(key) : (askedId(key) ?? newCellId());
    const waiting = await Promise.all(
      found.toTell.map(async ({ id, key, entry, ...rest }) => ({
        ...rest,
        key,
        id: id ?? (await idOf(key, entry)),
        entry: entry && sharedEntry(entry),
      })),
    );
    account.ensureCurrent();
    const now = await cache.mutateMetadata<Records>(recordsName, {}, (stored) => {
      const isEmpty = waiting.length === 0 && Object.keys(found.agreed).length === 0;
      if (isEmpty) delete stored[origin];
      else stored[origin] = { at: Date.now(), agreed: found.agreed, waiting };
    });
    account.ensureCurrent();
    // Whoever has written there in this moment keeps the text.
    const untouched = found.toTake.filter(
      ({ key }) => drafts.entries.get(key) === entries.get(key),
    );
    if (untouched.length > 0) onNews(untouched);
    return now;
  }

  async #nextBatch(cells: readonly DraftCell[], refused: Set<string>) {
    const records = await this.#inTurn(() => this.#compare(cells));
    const { origin: own } = this.#options;
    for (const [origin, { at, waiting }] of Object.entries(records)) {
      if (origin !== own && Date.now() - at < abandonedAfter) continue;
      const operations: Operation[] = [];
      for (const operation of waiting) {
        const name = `${origin}/${operation.id}`;
        if (refused.has(name) || operations.length === mostOperations) continue;
        if (sizeOf({ origin, operations: [...operations, operation] }) <= mostBytes) {
          operations.push(operation);
        } else if (operations.length === 0) refused.add(name);
        else break;
      }
      if (operations.length > 0) return { origin, operations };
    }
    return undefined;
  }

  /** What the service has now is what the window wrote, unless somebody else went on writing. */
  async #settle(
    { origin, operations }: { origin: string; operations: readonly Operation[] },
    cells: readonly DraftCell[],
  ): Promise<void> {
    const cache = await this.#options.account.client.cache;
    const byId = new Map(cells.map((cell) => [cell.id, cell]));
    const taken = new Set(operations.map(({ id }) => id));
    await cache.mutateMetadata<Records>(recordsName, {}, (stored) => {
      const record = stored[origin];
      if (!record) return;
      const agreed = { ...record.agreed };
      for (const { id, key, entry } of operations) {
        const cell = byId.get(id);
        if (cell && entry) {
          agreed[key] = { id, updatedAt: cell.updatedAt, message: messageOf(entry) };
        } else delete agreed[key];
      }
      const waiting = record.waiting.filter(({ id }) => !taken.has(id));
      stored[origin] = { ...record, agreed, waiting };
    });
  }
}

const sizeOf = (body: object) => new TextEncoder().encode(JSON.stringify(body)).length;
