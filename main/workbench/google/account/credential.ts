import { lstatSync, realpathSync } from "node:fs";
import { isRecord } from "@zundra/protocol/values";
import { privateFilePermissions } from "@zundra/system/private-folders";
import { readCheckedFile } from "@zundra/system/read-file";
import { sha256 } from "@zundra/system/sha256";
import { isInside } from "../../../files/inside.ts";

/** The engine's own file, of which nothing is used but whose it is and how long it holds. */
export interface CredentialSnapshot {
  email: string;
  bytes: Buffer;
  digest: string;
  mtimeMs: number;
  expiresAtMs?: number;
}

const largestCredential = 1024 * 1024;
const emailForm = /^[^\s@]+@[^\s@]+\.[^\s@]+$/;

/** One account has one id, however its address is spelled. */
export const accountIdForEmail = (email: string): string =>
  sha256(email.toLowerCase()).slice(0, 24);

/** The credential of an account's own home. Missing is fine; whatever else is odd fails. */
export function readAccountCredential(path: string): CredentialSnapshot | undefined {
  const status = lstatSync(path, { throwIfNoEntry: false });
  if (!status) return undefined;
  if (realpathSync(path) !== path) throw new Error("The Google account profile was redirected.");
  const isOwn = process.platform === "win32" || status.uid === process.getuid?.();
  if (!status.isFile() || !isOwn || !privateFilePermissions(path, status.mode)) refuseFile();
  const snapshot = parseCredential(readFile(path));
  if (!snapshot) throw new Error("The Google account profile uses an unsupported format.");
  return snapshot;
}

function readFile(path: string) {
  try {
    return readCheckedFile(path, { maximumBytes: largestCredential, singleLink: true });
  } catch (cause) {
    return refuseFile(cause);
  }
}

function refuseFile(cause?: unknown): never {
  const text = "The Google account profile is not private or uses an unsupported format.";
  throw new Error(text, { cause });
}

/** The copy that a session has. Whatever can't be used counts as none, but a redirected one fails. */
export function readCredentialCopy(
  root: string,
  path: string,
  accountId: string,
): CredentialSnapshot | undefined {
  const status = lstatSync(path, { throwIfNoEntry: false });
  if (!status) return undefined;
  if (!status.isFile() || status.nlink !== 1 || !isInside(root, realpathSync(path))) {
    throw new Error("A Google session credential was redirected.");
  }
  if (status.size > largestCredential || !privateFilePermissions(path, status.mode)) {
    return undefined;
  }
  const snapshot = parseCredential(
    readCheckedFile(path, { maximumBytes: largestCredential, singleLink: true }),
  );
  return snapshot && accountIdForEmail(snapshot.email) === accountId ? snapshot : undefined;
}

function parseCredential({
  bytes,
  status,
}: ReturnType<typeof readCheckedFile>): CredentialSnapshot | undefined {
  const content = parseObject(bytes);
  const email = content?.id_token_email;
  if (!content?.token || typeof email !== "string" || !emailForm.test(email)) return undefined;
  const expiresAtMs = parseCredentialExpiryMs(content);
  return {
    email,
    bytes,
    digest: sha256(bytes),
    mtimeMs: status.mtimeMs,
    ...(expiresAtMs !== undefined && { expiresAtMs }),
  };
}

/** The parser's own error would quote the file. */
function parseObject(bytes: Buffer): Record<string, unknown> | undefined {
  try {
    const text = new TextDecoder("utf-8", { fatal: true }).decode(bytes);
    const value: unknown = JSON.parse(text);
    return isRecord(value) ? value : undefined;
  } catch {
    return undefined;
  }
}

const expiryNames = ["expiry", "expiry_date", "expires_at"] as const;
/** Greater numbers are milliseconds, all others seconds. */
const greatestSeconds = 10 ** 12;

export function parseCredentialExpiryMs(content: Record<string, unknown>): number | undefined {
  const places = [isRecord(content.token) ? content.token : {}, content];
  const candidates = places.flatMap((place) => expiryNames.map((name) => place[name]));
  for (const candidate of candidates) {
    const time = timeOf(candidate);
    if (time > 0 && Number.isFinite(time)) return time;
  }
  return undefined;
}

function timeOf(value: unknown): number {
  if (typeof value === "string") return Date.parse(value);
  if (typeof value !== "number") return NaN;
  return value > greatestSeconds ? value : value * 1000;
}
