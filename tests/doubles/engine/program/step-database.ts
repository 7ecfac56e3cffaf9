import { mkdirSync } from "node:fs";
import { createRequire } from "node:module";
import { dirname, join } from "node:path";
import { stateFolder } from "./home.ts";
import { unlucky } from "./luck/waiting.ts";

/** Set when the double is made. */
declare const repositoryFolder: string;

interface Database {
  exec: (sql: string) => void;
  prepare: (sql: string) => { run: (values: unknown[]) => void };
}

type Message = [field: number, content: string | Message][];

/** In the wire format of Protocol Buffers. */
function encode(message: Message): Buffer {
  const number = (value: number): number[] =>
    value < 128 ? [value] : [(value % 128) + 128, ...number(Math.floor(value / 128))];
  return Buffer.concat(
    message.map(([field, content]) => {
      const bytes = typeof content === "string" ? Buffer.from(content) : encode(content);
      return Buffer.concat([
        Buffer.from([...number(field * 8 + 2), ...number(bytes.length)]),
        bytes,
      ]);
    }),
  );
}

const open = new Map<string, Database>();

/** Open until the process ends, as the engine's own is. */
function databaseOf(home: string, conversation: string): Database {
  const path = join(stateFolder(home), "conversations", `${conversation}.db`);
  const known = open.get(path);
  if (known) return known;
  mkdirSync(dirname(path), { recursive: true, mode: 0o700 });
  const Database = createRequire(join(repositoryFolder, "package.json"))("libsql") as new (
    path: string,
  ) => Database;
  const database = new Database(path);
  database.exec(
    "PRAGMA journal_mode = WAL; CREATE TABLE IF NOT EXISTS steps " +
      "(idx INTEGER, step_type INTEGER, step_payload BLOB, step_format INTEGER, metadata BLOB)",
  );
  if (unlucky("lockedDatabase")) database.exec("PRAGMA locking_mode = EXCLUSIVE; BEGIN EXCLUSIVE");
  open.set(path, database);
  return database;
}

export interface WrittenStep {
  index: number;
  call: { id: string; name: string };
  output?: unknown;
  error?: string | undefined;
}

/** Keeps what came of a call. */
export function writeStep(home: string, conversation: string, step: WrittenStep): void {
  const { index, call, output, error } = step;
  const metadata: Message = [
    [
      4,
      [
        [1, call.id],
        [2, call.name],
      ],
    ],
  ];
  const payload: Message = [[5, metadata]];
  const isSearch = call.name === "search_web" && error === undefined;
  if (error !== undefined) payload.push([31, [[2, error]]]);
  else if (isSearch) payload.push([42, searchOf(output as Found)]);
  else payload.push([140, [[2, [[1, textOf(output)]]]]]);
  const insert = databaseOf(home, conversation).prepare("INSERT INTO steps VALUES (?, ?, ?, 0, ?)");
  const bytes = unlucky("badRow") ? Buffer.from([0x2a, 0xff]) : encode(payload);
  const values = [index, isSearch ? 33 : 132, bytes, Buffer.from(call.id)];
  insert.run(values);
  if (unlucky("twoResults")) insert.run(values);
}

const textOf = (output: unknown) =>
  typeof output === "string" ? output : JSON.stringify(output ?? "");

interface Found {
  query: string;
  summary: string;
  webDocuments: { url: string; title: string }[];
}

const searchOf = ({ query, summary, webDocuments }: Found): Message => [
  [1, query],
  ...webDocuments.map(({ url, title }): Message[number] => [
    2,
    [
      [3, url],
      [4, title],
    ],
  ]),
  [5, summary],
];
