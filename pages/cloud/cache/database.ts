/** Hex. */
export async function sha256(text: string): Promise<string> {
  const digest = await crypto.subtle.digest("SHA-256", new TextEncoder().encode(text));
  return Array.from(new Uint8Array(digest), (byte) => byte.toString(16).padStart(2, "0")).join("");
}

export function answerOf<Result>(request: IDBRequest<Result>): Promise<Result> {
  return new Promise((resolve, reject) => {
    request.addEventListener("success", () => resolve(request.result));
    request.addEventListener("error", () =>
      reject(request.error ?? new Error("Unreadable storage")),
    );
  });
}

/** Opens a database of the page's storage. It closes by itself when another page needs a newer one. */
export async function openDatabase(
  name: string,
  version: number,
  upgrade: (database: IDBDatabase, transaction: IDBTransaction) => void,
): Promise<IDBDatabase> {
  const opening = indexedDB.open(name, version);
  opening.addEventListener("upgradeneeded", () => upgrade(opening.result, opening.transaction!));
  const database = await answerOf(opening);
  database.addEventListener("versionchange", () => database.close());
  return database;
}

export interface TransactionWork<Result> {
  stores: readonly string[];
  writes?: boolean;
  /** On the disk before it counts as done; for what exists nowhere else. */
  strict?: boolean;
  /** May wait for this transaction's own requests, and for nothing else. */
  work: (transaction: IDBTransaction) => Promise<Result>;
}

/** Everything that `work` does happens, or nothing of it. */
export async function transact<Result>(
  database: IDBDatabase,
  { stores, writes = false, strict = false, work }: TransactionWork<Result>,
): Promise<Result> {
  const transaction = database.transaction([...stores], writes ? "readwrite" : "readonly", {
    durability: strict ? "strict" : "default",
  });
  const ended = new Promise<void>((resolve, reject) => {
    transaction.addEventListener("complete", () => resolve());
    transaction.addEventListener("abort", () =>
      reject(transaction.error ?? new Error("Workspace cache transaction aborted")),
    );
  });
  try {
    const [result] = await Promise.all([work(transaction), ended]);
    return result;
  } catch (error) {
    try {
      transaction.abort();
    } catch {
      // It is over already.
    }
    throw error;
  }
}
