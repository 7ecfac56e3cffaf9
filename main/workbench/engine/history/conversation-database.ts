import { createRequire } from "node:module";
import { lstatSync, realpathSync } from "node:fs";
import { join } from "node:path";
import { pathToFileURL } from "node:url";
import { hasZundraToolResult } from "@zundra/protocol/tool-results";
import { isInside } from "../../../files/inside.ts";
import { engineFolders } from "../home/private-files.ts";
import { isZundraResultTool } from "./result-tools.ts";
import { genericResult, searchResult, type StepResult } from "./step-results.ts";
import { innerFields, readWireFields, type WireFields, wireText } from "./wire-fields.ts";

/** A tool call whose result may be missing. */
export interface ResultCandidate {
  tool?: string | undefined;
  callId?: unknown;
  result?: unknown;
  mediaResult?: unknown;
  error?: unknown;
  resultRecoveryError?: unknown;
}

/** What the engine has written down of a call. */
export interface Outcome {
  results: StepResult[];
  errors: string[];
}

interface StepRow {
  type: number;
  payload: Uint8Array | null;
}

interface Database {
  prepare: (sql: string) => { all: (values: readonly unknown[]) => unknown[] };
  close: () => void;
}

export const conversationName = /^[\da-f-]{36}$/i;
const webSearchStep = 33;
/** In bytes. Looking through a larger database would hold up the program. */
const largestDatabase = 128 * 1024 * 1024;
const largestStep = 4 * 1024 * 1024;
/** As bytes, whatever was stored: the reader ends the whole program at a text that is none. */
const selectSteps =
  "SELECT CAST(step_type AS INTEGER) AS type, CAST(step_payload AS BLOB) AS payload FROM steps " +
  "WHERE step_type IN (33, 132) AND step_format = 0 " +
  `AND length(CAST(step_payload AS BLOB)) <= ${largestStep} AND EXISTS ` +
  "(SELECT 1 FROM json_each(?) WHERE instr(CAST(metadata AS BLOB), CAST(value AS BLOB)) > 0)";

export function lacksResult(item: ResultCandidate): item is ResultCandidate & { callId: string } {
  const { tool = "", callId, result, mediaResult, error } = item;
  return (
    typeof callId === "string" &&
    isZundraResultTool(tool) &&
    !mediaResult &&
    !error &&
    !hasZundraToolResult(tool, result)
  );
}

/**
 * Fills in what tool calls of one conversation lack, out of the engine's own database of it, which is only read. Gives
 * how many got something. Never fails: what can't be read stays as it is.
 */
export function recoverZundraSessionResults(
  home: string,
  sessionId: string,
  items: readonly ResultCandidate[],
): number {
  const path = conversationName.test(sessionId) ? databaseOf(home, sessionId) : undefined;
  const lacking = items.filter(lacksResult);
  if (!path || lacking.length === 0) return 0;
  let database: Database | undefined;
  try {
    database = openDatabase(path);
    // All at once: each search reads the whole database.
    const ids = JSON.stringify(lacking.map(({ callId }) => callId));
    const outcomes = outcomesIn(database.prepare(selectSteps).all([ids]) as StepRow[]);
    return lacking.filter((item) => {
      const outcome = outcomes.get(nameOf(item.callId, item.tool));
      return outcome !== undefined && fill(item, outcome);
    }).length;
  } catch {
    return 0;
  } finally {
    database?.close();
  }
}

/** Only what is beyond doubt counts: two results for one call fill nothing. */
export function fill(item: ResultCandidate, { results, errors }: Outcome): boolean {
  if (results.length === 1) item.result = results[0];
  else if (errors.length === 1) item.error = errors[0];
  else return false;
  delete item.resultRecoveryError;
  return true;
}

function databaseOf(home: string, sessionId: string): string | undefined {
  try {
    const realHome = realpathSync(home);
    const path = join(realHome, engineFolders.conversations, `${sessionId}.db`);
    const status = lstatSync(path);
    const isOwn = status.isFile() && status.nlink === 1 && isInside(realHome, realpathSync(path));
    return isOwn && status.size <= largestDatabase ? path : undefined;
  } catch {
    return undefined;
  }
}

/** The reader is loaded when it is first needed: few programs ever read such a file. */
function openDatabase(path: string): Database {
  const Database = createRequire(import.meta.url)("libsql") as new (path: string) => Database;
  return new Database(`${pathToFileURL(path).href}?mode=ro`);
}

const nameOf = (callId: string, tool = "") => `${callId} ${tool}`;

/** By call and tool. */
function outcomesIn(rows: readonly StepRow[]): Map<string, Outcome> {
  const outcomes = new Map<string, Outcome>();
  for (const { type, payload } of rows) {
    const step = readWireFields(Buffer.from(payload ?? []));
    const metadata = innerFields(step, 5);
    const call = innerFields(metadata, metadata.has(29) ? 29 : 4);
    const tool = wireText(call, 2);
    const name = nameOf(wireText(call, 1), tool);
    const outcome = outcomes.get(name) ?? { results: [], errors: [] };
    outcomes.set(name, outcome);
    const isSearch = type === webSearchStep && step.has(42);
    const result = isSearch ? readSearch(innerFields(step, 42)) : readGeneric(step, tool);
    const error = result ? "" : errorText(innerFields(step, 31));
    if (result) outcome.results.push(result);
    else if (error) outcome.errors.push(error);
  }
  return outcomes;
}

function readSearch(search: WireFields): StepResult | undefined {
  const documents = (search.get(2) ?? []).map((bytes) => readWireFields(bytes));
  const webDocuments = documents.flatMap((document) => {
    const url = wireText(document, 3);
    return url ? { url, title: wireText(document, 4) } : [];
  });
  const summary = wireText(search, 5);
  const isEmpty = summary === "" && webDocuments.length === 0;
  return isEmpty ? undefined : searchResult({ query: wireText(search, 1), summary, webDocuments });
}

function readGeneric(step: WireFields, tool: string): StepResult | undefined {
  const text = wireText(innerFields(innerFields(step, 140), 2), 1);
  const isResult = text !== "" && hasZundraToolResult(tool, text);
  return isResult ? genericResult(text, tool) : undefined;
}

function errorText(error: WireFields): string {
  const field = [2, 3, 1].find((number) => error.has(number));
  return field === undefined ? "" : wireText(error, field).trim();
}
