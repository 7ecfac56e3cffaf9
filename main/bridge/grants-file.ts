import { basename, dirname, join } from "node:path";
import * as z from "zod/mini";
import { readOrBeginAnew } from "@zundra/system/damaged-file";
import { readCheckedFile } from "@zundra/system/read-file";
import { atomicJson } from "@zundra/system/replace-file";
import { sha256 } from "@zundra/system/sha256";
import type { BridgeContext } from "./context.ts";

const MiB = 1024 * 1024;
const maximumBytes = 48 * MiB;
export const mostGrants = 10_000;

const grantSchema = z.object({
  /** The chat and the grant's own id. */
  key: z.string().check(z.regex(/^.+:[a-f0-9-]{36}$/s)),
  workspaceId: z.string(),
  mount: z.object({
    root: z.string(),
    identity: z.string(),
    policy: z.literal("local"),
    cloudAllowed: z.optional(z.literal(false)),
  }),
  /** The one file of the folder that was given. */
  only: z.optional(z.string().check(z.refine(isPlainName))),
  /** The folder itself, if it was made for this grant and goes with it. */
  temporary: z.optional(z.string()),
});
export type GrantRecord = z.infer<typeof grantSchema>;

function isPlainName(name: string): boolean {
  return name !== "" && name !== "." && name !== ".." && basename(name) === name;
}

/** What chats were given of this computer, in a file that holds nothing else. */
export class GrantsFile {
  readonly #uid: string;
  readonly #path: string;
  readonly #schema;

  constructor({ uid, folder }: Pick<BridgeContext, "uid" | "folder">) {
    this.#uid = uid;
    this.#path = join(folder, `${sha256(uid)}.json.contexts`);
    const isOurs = ({ mount, temporary }: GrantRecord) =>
      temporary === undefined || (temporary === mount.root && dirname(temporary) === folder);
    this.#schema = z.object({
      version: z.literal(1),
      uid: z.literal(uid),
      entries: z.array(grantSchema.check(z.refine(isOurs))).check(z.maxLength(mostGrants)),
    });
  }

  /** A file that can't be read is kept aside, and nothing is given any more. */
  read(onProblem: (error: unknown) => void): GrantRecord[] {
    return readOrBeginAnew(this.#path, onProblem, () => this.#read());
  }

  #read(): GrantRecord[] {
    try {
      const { bytes } = readCheckedFile(this.#path, { maximumBytes, ownerOnly: true });
      return this.#schema.parse(JSON.parse(bytes.toString("utf8"))).entries;
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code === "ENOENT") return [];
      throw error;
    }
  }

  write(entries: readonly GrantRecord[]): void {
    atomicJson(this.#path, { version: 1, uid: this.#uid, entries });
  }
}
