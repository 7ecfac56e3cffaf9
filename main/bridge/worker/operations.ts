import { isAbsolute } from "node:path";
import * as z from "zod/mini";
import { safeIntegerSchema, sha256HexSchema } from "@zundra/protocol/schemas";
import { BridgeError, type MountGrant } from "../context.ts";
import type { Commit } from "./commit.ts";
import {
  rangeBytes,
  read,
  readGranted,
  readGrantedRange,
  readRange,
  smallFileBytes,
} from "./file-reads.ts";
import { write, writeFromFile, writeSymlink } from "./file-writes.ts";
import { removeLeftovers } from "./leftovers.ts";
import { list } from "./list.ts";
import { scanDetailed, type ScanOrder } from "./scan.ts";
import { search } from "./search.ts";
import { unpackFolder } from "./unpack-folder.ts";

const path = z.string();
const absolutePath = z.string().check(z.refine(isAbsolute));
const mode = z.optional(safeIntegerSchema.check(z.lte(0o777)));
const hash = z.nullable(sha256HexSchema);
const whole = z._default(safeIntegerSchema, 0);
const lengthUpTo = (maximum: number) => safeIntegerSchema.check(z.gte(1), z.lte(maximum));

/** What the orders of each operation look like. Most come from outside as they are. */
const orders = {
  read: z.object({
    path,
    offset: whole,
    length: z._default(lengthUpTo(smallFileBytes), smallFileBytes),
  }),
  readRange: z.object({
    path,
    offset: safeIntegerSchema,
    length: lengthUpTo(rangeBytes),
    version: z.optional(z.string()),
  }),
  list: z.object({ directory: z.optional(path), recursive: z.optional(z.unknown()) }),
  write: z.object({
    path,
    expectedHash: hash,
    // As Base64 it is a third longer.
    data: z.nullable(z.string().check(z.maxLength(Math.ceil(smallFileBytes / 3) * 4))),
    mode,
    expectedMode: mode,
    backup: z.optional(absolutePath),
  }),
  writeFromFile: z.object({
    path,
    stagedPath: z._default(z.nullable(absolutePath), null),
    expectedPrevSha: z._default(hash, null),
    expectedSize: whole,
    expectedSha: z._default(hash, null),
    mode,
  }),
  writeSymlink: z.object({ path, target: z.string() }),
  unpackFolder: z.object({ name: z.string() }),
  search: z.object({
    query: z.string().check(z.minLength(1), z.maxLength(10_000)),
    regex: z.boolean(),
    directory: z.optional(path),
    withinMs: z.number(),
  }),
  removeLeftovers: z.object({ backups: absolutePath, before: z.number() }),
};

type Operation = (mount: MountGrant, args: unknown) => unknown;

/** All that a file worker can do, by name. */
export function fileOperations(commit: Commit): ReadonlyMap<string, Operation> {
  const table: Record<string, Operation> = {
    read: checked(orders.read, read),
    readRange: checked(orders.readRange, readRange),
    readGranted: checked(orders.read, readGranted),
    readGrantedRange: checked(orders.readRange, readGrantedRange),
    list: checked(orders.list, (mount, { directory, recursive }) =>
      list(mount, { directory, recursive: recursive === true }),
    ),
    // These two hear only from this program, in lists too long to be checked.
    scan: (mount) => scanDetailed(mount).entries,
    scanDetailed: (mount, order) => scanDetailed(mount, order as ScanOrder),
    write: checked(orders.write, (mount, order) => write(commit, mount, order)),
    writeFromFile: checked(orders.writeFromFile, (mount, order) =>
      writeFromFile(commit, mount, order),
    ),
    writeSymlink: checked(orders.writeSymlink, writeSymlink),
    unpackFolder: checked(orders.unpackFolder, unpackFolder),
    search: checked(orders.search, search),
    removeLeftovers: checked(orders.removeLeftovers, removeLeftovers),
  };
  return new Map(Object.entries(table));
}

/** An order of another form reaches for what isn't there. */
function checked<Schema extends z.ZodMiniType>(
  schema: Schema,
  work: (mount: MountGrant, order: z.output<Schema>) => unknown,
): Operation {
  return (mount, args) => {
    const order = schema.safeParse(args);
    if (!order.success) throw new BridgeError("scope", { cause: order.error });
    return work(mount, order.data);
  };
}
