import { existsSync } from "node:fs";
import { EntitlementSummary } from "@zundra/protocol/entitlements";
import { isRecord } from "@zundra/protocol/values";
import { readCheckedFile } from "@zundra/system/read-file";
import { makeParentFolders, replaceFile } from "@zundra/system/replace-file";
import * as z from "zod/mini";

/** Keeps what each account is entitled to. */
export interface EntitlementBackend {
  read(uid: string): Promise<EntitlementSummary | undefined>;
  write(summary: EntitlementSummary): Promise<void>;
}

const fileSchema = z.object({
  version: z.literal(1),
  accounts: z.record(z.string(), EntitlementSummary),
});

/** The accounts of this computer in one file. A file that can't be read is kept, and every use fails. */
export class FileEntitlementBackend implements EntitlementBackend {
  readonly #path: string;

  constructor(path: string) {
    this.#path = path;
  }

  async read(uid: string): Promise<EntitlementSummary | undefined> {
    const accounts = this.#accounts();
    return Object.hasOwn(accounts, uid) ? accounts[uid] : undefined;
  }

  async write(summary: EntitlementSummary): Promise<void> {
    const accounts = { ...this.#accounts(), [summary.firebaseUid]: summary };
    makeParentFolders(this.#path);
    replaceFile(this.#path, JSON.stringify({ version: 1, accounts }));
  }

  #accounts(): Record<string, EntitlementSummary> {
    if (!existsSync(this.#path)) return {};
    const { bytes } = readCheckedFile(this.#path, { maximumBytes: 16 * 1024 * 1024 });
    return fileSchema.parse(JSON.parse(bytes.toString())).accounts;
  }
}

const databaseOrigin = "https://firestore.googleapis.com";
const timeoutMs = 8000;

/**
 * The accounts of a cloud database, which rules where it knows one. It is only read: what has to be
 * written goes to the fallback, and so does every question that it can't answer.
 */
export class FirestoreRestBackend implements EntitlementBackend {
  readonly #project: string;
  readonly #fetch: typeof fetch;
  readonly #fallback: EntitlementBackend;

  constructor(project: string, fetchImpl: typeof fetch, fallback: EntitlementBackend) {
    this.#project = project;
    this.#fetch = fetchImpl;
    this.#fallback = fallback;
  }

  async read(uid: string): Promise<EntitlementSummary | undefined> {
    return (await this.#document(uid)) ?? this.#fallback.read(uid);
  }

  async write(summary: EntitlementSummary): Promise<void> {
    await this.#fallback.write(summary);
  }

  async #document(uid: string): Promise<EntitlementSummary | undefined> {
    if (this.#project === "") return undefined;
    const database = `${databaseOrigin}/v1/projects/${this.#project}/databases/(default)`;
    try {
      const response = await this.#fetch(
        `${database}/documents/entitlements/${encodeURIComponent(uid)}`,
        { signal: AbortSignal.timeout(timeoutMs) },
      );
      const { fields } = (await response.json()) as { fields?: unknown };
      const found = z.safeParse(EntitlementSummary, plainFields(fields));
      return found.success && found.data.firebaseUid === uid ? found.data : undefined;
    } catch {
      return undefined;
    }
  }
}

/** The database writes each value under the name of its type. */
function plainFields(fields: unknown): Record<string, unknown> {
  if (!isRecord(fields)) return {};
  return Object.fromEntries(Object.entries(fields).map(([name, value]) => [name, plain(value)]));
}

function plain(typed: unknown): unknown {
  if (!isRecord(typed)) return undefined;
  const [[type, value] = []] = Object.entries(typed);
  if (type === "mapValue") return plainFields(isRecord(value) ? value.fields : undefined);
  return type === "integerValue" ? Number(value) : value;
}

export interface EntitlementTerms {
  welcomeCredits: number;
  welcomeDays: number;
  /** What the price of usage is multiplied by. */
  priceMultiplier: number;
}

/** Gives every account that it sees for the first time the free plan, and credits to begin with. */
export class EntitlementService {
  readonly terms: EntitlementTerms;
  readonly #backend: EntitlementBackend;

  constructor(backend: EntitlementBackend, terms: EntitlementTerms) {
    this.#backend = backend;
    this.terms = terms;
  }

  async ensureUser({ uid }: { uid: string }): Promise<{ summary: EntitlementSummary }> {
    const known = await this.#backend.read(uid);
    if (known) return { summary: withoutExpired(known) };
    const summary = this.#welcome(uid);
    await this.#backend.write(summary);
    return { summary };
  }

  #welcome(uid: string): EntitlementSummary {
    const { welcomeCredits: balance, welcomeDays } = this.terms;
    const now = Date.now();
    const expiresAt = new Date(now + welcomeDays * 86_400_000).toISOString();
    return {
      firebaseUid: uid,
      internalUid: uid,
      planId: "free",
      planName: "Free",
      subscriptionStatus: "none",
      status: "active",
      updatedAt: new Date(now).toISOString(),
      credits: { balance, buckets: { welcome: { balance, totalGranted: balance, expiresAt } } },
    };
  }
}

function withoutExpired(summary: EntitlementSummary): EntitlementSummary {
  const { welcome } = summary.credits.buckets;
  if (!welcome?.expiresAt || Date.parse(welcome.expiresAt) > Date.now()) return summary;
  const balance = summary.credits.balance - Math.max(0, welcome.balance);
  const buckets = { ...summary.credits.buckets, welcome: { ...welcome, balance: 0 } };
  return { ...summary, credits: { ...summary.credits, balance, buckets } };
}
