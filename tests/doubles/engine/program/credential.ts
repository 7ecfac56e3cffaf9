import { randomUUID } from "node:crypto";
import { lstatSync, readFileSync, renameSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { stateFolder } from "./home.ts";
import { unlucky } from "./luck/waiting.ts";
import { Fault, privateMark, RpcError } from "./record.ts";
import { isObject } from "./strict-schema.ts";

const hourMs = 3_600_000;
const pathOf = (home: string) => join(stateFolder(home), "antigravity-oauth-token");

/** Leaves in the home what the engine's own sign-in leaves there. */
export function writeCredential(home: string, email: string, expiresInMs = hourMs): void {
  const expiry = new Date(Date.now() + expiresInMs).toISOString();
  // Each is another one, as a renewed token is.
  const token = { access_token: `${privateMark}-${randomUUID()}`, expiry };
  const path = pathOf(home);
  const mode = unlucky("openCredential") ? 0o644 : 0o600;
  writeFileSync(`${path}.new`, JSON.stringify({ token, id_token_email: email }), { mode });
  renameSync(`${path}.new`, path);
}

/** What each session begins with: whoever has no good credential is sent away, an old one is renewed. */
export function useCredential(home: string): void {
  const entry = lstatSync(pathOf(home), { throwIfNoEntry: false });
  if (!entry) throw new RpcError(-32000, "nobody is signed in");
  if (!entry.isFile() || entry.nlink !== 1) throw new Fault("The credential is not a file alone");
  if (process.platform !== "win32" && (entry.mode & 0o777) !== 0o600) {
    throw new Fault("The credential is not private");
  }
  const { email, expiry } = readCredential(home);
  if (expiry <= Date.now() || unlucky("renews")) writeCredential(home, email, 2 * hourMs);
}

function readCredential(home: string): { email: string; expiry: number } {
  const value: unknown = JSON.parse(readFileSync(pathOf(home), "utf8"));
  if (!isObject(value) || !isObject(value.token) || typeof value.id_token_email !== "string") {
    throw new RpcError(-32000, "the credential is of no use");
  }
  return { email: value.id_token_email, expiry: Date.parse(String(value.token.expiry)) };
}
