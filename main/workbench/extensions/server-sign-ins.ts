import { existsSync, lstatSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { isRecord } from "@zundra/protocol/values";
import { replaceFile } from "@zundra/system/replace-file";
import type { McpServerRecord } from "./server-registry.ts";

interface Credential {
  token: string;
  name?: string;
  address?: string;
}

/** Seconds since 1970 are still far below this, milliseconds far above. */
const firstMilliseconds = 100_000_000_000;
const soonMs = 30_000;

/** The sign-ins to tool servers, which both Codex tools keep in files of their homes. */
export class ServerSignIns {
  readonly #homes: readonly string[];

  /** The later home's sign-ins count before those of the earlier. */
  constructor(homes: readonly string[]) {
    this.#homes = homes;
  }

  /** The server with its token, which goes to the address that it was given for and to no other. */
  authorize(server: McpServerRecord, credentials = this.read()): McpServerRecord {
    const { name, url, headers = {}, enabled } = server;
    const hasOwn = Object.keys(headers).some((header) => header.toLowerCase() === "authorization");
    if (enabled === false || !url || hasOwn) return server;
    const address = normalAddress(url);
    const isMeant = (credential: Credential) =>
      credential.address === address || (!credential.address && credential.name === name);
    const token = credentials.findLast(isMeant)?.token;
    return token
      ? { ...server, headers: { ...headers, Authorization: `Bearer ${token}` } }
      : server;
  }

  /** Those that still hold. */
  read(): Credential[] {
    return this.#homes.flatMap((home) => {
      const content = readStore(storeIn(home))?.content;
      return content ? [...credentialsIn(content)] : [];
    });
  }

  /** Lets both tools know what one has learnt; tells whether the last home has changed. */
  sync(): boolean {
    const stores = this.#homes.flatMap((home) => readStore(storeIn(home)) ?? []);
    if (stores.length === 0) return false;
    const merged = Object.assign(
      {},
      ...stores.toSorted((a, b) => a.modifiedAt - b.modifiedAt).map(({ content }) => content),
    ) as object;
    const text = JSON.stringify(merged, undefined, 2);
    const written = this.#homes.map((home) => writeStore(home, text));
    return written.at(-1) ?? false;
  }
}

const storeIn = (home: string) => join(home, ".credentials.json");

function readStore(path: string) {
  try {
    const status = lstatSync(path);
    const content: unknown = status.isFile() && JSON.parse(readFileSync(path, "utf8"));
    return isRecord(content) ? { content, modifiedAt: status.mtimeMs } : undefined;
  } catch {
    return undefined;
  }
}

/** Nothing that is a link, or that is no store, is written over. */
function writeStore(home: string, text: string): boolean {
  const path = storeIn(home);
  try {
    if (!lstatSync(home).isDirectory()) return false;
    const saved = readStore(path);
    const isForeign = !saved && (existsSync(path) || lstatSync(path, { throwIfNoEntry: false }));
    if (isForeign || JSON.stringify(saved?.content, undefined, 2) === text) return false;
    replaceFile(path, text);
    return true;
  } catch {
    return false;
  }
}

function* credentialsIn(value: Record<string, unknown>): Generator<Credential> {
  const answer = isRecord(value.token_response) ? value.token_response : {};
  const token = textIn(value.access_token) ?? textIn(answer.access_token);
  if (token && isFresh(value.expires_at ?? answer.expires_at)) {
    const name = textIn(value.server_name);
    const address = textIn(value.server_url);
    yield { token, ...(name && { name }), ...(address && { address: normalAddress(address) }) };
  }
  for (const inner of Object.values(value)) if (isRecord(inner)) yield* credentialsIn(inner);
}

const textIn = (value: unknown) => (typeof value === "string" && value ? value : undefined);

function isFresh(expiry: unknown): boolean {
  const time =
    typeof expiry === "number"
      ? expiry * (expiry < firstMilliseconds ? 1000 : 1)
      : Date.parse(textIn(expiry) ?? "");
  return !Number.isFinite(time) || time > Date.now() + soonMs;
}

function normalAddress(address: string): string {
  try {
    const { origin, pathname } = new URL(address);
    return origin + pathname.replace(/\/+$/, "");
  } catch {
    return address.replace(/\/+$/, "");
  }
}
