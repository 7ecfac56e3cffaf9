import { parentPort } from "node:worker_threads";

/** One database of the tool's, and the threads that are to leave it; without any, what earlier ones have left goes. */
export interface ErasingOrder {
  /** The package that reads such files. */
  reader: string;
  path: string;
  threadIds?: readonly string[];
}

/** The threads with those of their helpers, as far as the database knows them; or why it failed. */
export type ErasingAnswer = { threadIds: string[] } | { error: string };

interface Database {
  prepare: (sql: string) => {
    all: (...values: unknown[]) => Record<string, unknown>[];
    run: (...values: unknown[]) => { changes: number };
  };
  exec: (sql: string) => void;
  close: () => void;
}

/** The tool itself may be writing. */
const patienceMs = 20_000;

const quoted = (name: unknown) => `"${String(name).replaceAll('"', '""')}"`;

function erase({ reader, path, threadIds }: ErasingOrder): string[] {
  // Only the main program knows where the package lies.
  const Reader = process.getBuiltinModule("module").createRequire(reader)(reader) as new (
    path: string,
  ) => Database;
  const database = new Reader(path);
  try {
    database.exec(`PRAGMA busy_timeout = ${patienceMs}; PRAGMA secure_delete = ON`);
    const known = threadIds ? eraseRows(database, threadIds) : [];
    // What the tool has deleted, or written over, still stands in its pages.
    if (!threadIds) database.exec("VACUUM");
    database.prepare("PRAGMA wal_checkpoint(TRUNCATE)").all();
    return known;
  } finally {
    database.close();
  }
}

/** Gives the threads with those of their helpers. */
function eraseRows(database: Database, threadIds: readonly string[]): string[] {
  const tables = database.prepare("SELECT name FROM sqlite_master WHERE type = 'table'").all();
  const ids = withHelpers(database, tables, threadIds);
  for (const { name: table } of tables) {
    for (const column of columnsOf(database, table)) {
      const remove = database.prepare(`DELETE FROM ${quoted(table)} WHERE ${quoted(column)} = ?`);
      for (const id of ids) remove.run(id);
    }
  }
  return ids;
}

/** The columns that say to which thread a row belongs. */
function columnsOf(database: Database, table: unknown): unknown[] {
  const columns = database.prepare(`PRAGMA table_info(${quoted(table)})`).all();
  return columns
    .map(({ name }) => name)
    .filter((name) => String(name).endsWith("thread_id") || (table === "threads" && name === "id"));
}

function withHelpers(
  database: Database,
  tables: readonly Record<string, unknown>[],
  threadIds: readonly string[],
): string[] {
  const ids = new Set(threadIds);
  if (!tables.some(({ name }) => name === "thread_spawn_edges")) return [...ids];
  const children = database.prepare(
    "SELECT child_thread_id AS id FROM thread_spawn_edges WHERE parent_thread_id = ?",
  );
  // Those that are added are visited, too.
  for (const id of ids) for (const child of children.all(id)) ids.add(String(child.id));
  return [...ids];
}

parentPort?.on("message", (order: ErasingOrder) => {
  let answer: ErasingAnswer;
  try {
    answer = { threadIds: erase(order) };
  } catch (error) {
    answer = { error: String(error) };
  }
  parentPort?.postMessage(answer, []);
});
