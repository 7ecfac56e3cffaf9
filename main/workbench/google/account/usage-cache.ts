import { lstatSync, realpathSync, rmSync } from "node:fs";
import { join } from "node:path";
import * as z from "zod";
import {
  type GoogleUsageRecord,
  googleUsageRecordSchema,
} from "@zundra/protocol/records/google-account";
import { privateFilePermissions } from "@zundra/system/private-folders";
import { readCheckedFile } from "@zundra/system/read-file";
import { replaceFile } from "@zundra/system/replace-file";
import { isGoogleUsageStale } from "../google-usage.ts";
import { accountIdForEmail } from "./credential.ts";

interface Entry {
  accountId: string;
  email: string;
  usage: GoogleUsageRecord;
}

const fileSchema = z.object({
  format: z.literal(1),
  accountId: z.string().regex(/^[0-9a-f]{24}$/),
  email: z.string(),
  usage: googleUsageRecordSchema,
});

/** The last known quotas of the account, so that settings can show them without starting the engine. */
export class GoogleUsageCache {
  readonly #path: string;
  readonly #now: () => number;
  #entry: Entry | undefined;

  constructor(root: string, now: () => number) {
    this.#path = join(root, "google-account-usage.json");
    this.#now = now;
    this.#entry = readEntry(this.#path);
  }

  /** Nothing when it is of another account, or too old. */
  read(accountId?: string, email?: string): GoogleUsageRecord | undefined {
    const entry = this.#entry;
    if (!entry || (accountId && entry.accountId !== accountId)) return undefined;
    if (email && entry.email !== email.toLowerCase()) return undefined;
    return isGoogleUsageStale(entry.usage, this.#now()) ? undefined : entry.usage;
  }

  save(accountId: string, address: string, usage: GoogleUsageRecord): void {
    const email = address.toLowerCase();
    if (accountIdForEmail(email) !== accountId) return;
    this.#entry = { accountId, email, usage };
    const status = lstatSync(this.#path, { throwIfNoEntry: false });
    if (status && (!status.isFile() || status.nlink !== 1)) return;
    try {
      replaceFile(this.#path, JSON.stringify({ format: 1, accountId, email, usage }));
    } catch {
      // It is read again from Google.
    }
  }

  forget(): void {
    this.#entry = undefined;
    if (lstatSync(this.#path, { throwIfNoEntry: false })?.isFile()) rmSync(this.#path);
  }
}

/** A file that can't be trusted stays as it is, and counts as none. */
function readEntry(path: string): Entry | undefined {
  try {
    const { bytes, status } = readCheckedFile(path, { maximumBytes: 262_144, singleLink: true });
    if (realpathSync(path) !== path || !privateFilePermissions(path, status.mode)) return undefined;
    const { accountId, email, usage } = fileSchema.parse(JSON.parse(bytes.toString()));
    const isTime = !Number.isNaN(Date.parse(usage.checkedAt));
    if (!isTime || accountIdForEmail(email) !== accountId) return undefined;
    return { accountId, email: email.toLowerCase(), usage };
  } catch {
    return undefined;
  }
}
