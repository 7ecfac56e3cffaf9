import { randomBytes } from "node:crypto";
import { join } from "node:path";
import { readCheckedFile } from "@zundra/system/read-file";
import { replaceFile } from "@zundra/system/replace-file";
import { calculateJwkThumbprint, exportJWK, generateKeyPair, type JWK } from "jose";
import * as z from "zod";
import { Refusal } from "./refusal.ts";

const text = z.string().min(1);
const fileSchema = z.object({
  format: z.literal(1),
  signingKey: z
    .object({ n: text, e: text, d: text, p: text, q: text, dp: text, dq: text, qi: text })
    .extend({ kty: z.literal("RSA") }),
  accountKey: text,
});
type KeyFile = z.infer<typeof fileSchema>;

/** What makes this computer's accounts its own. */
export interface KeyMaterial {
  /** Signs the accounts' tokens. */
  signingKey: JWK;
  /** Its public half, as others get it. */
  publicKey: JWK;
  /** Turns names into the accounts' ids. */
  accountKey: string;
}

/**
 * Reads the keys, or makes them at first use. A damaged file is refused and kept: new keys would make
 * every account a new one.
 */
export async function loadKeyMaterial(folder: string): Promise<KeyMaterial> {
  const path = join(folder, "keys.json");
  const { signingKey, accountKey } = readKeys(path) ?? (await makeKeys(path));
  const { kty, n, e } = signingKey;
  const kid = await calculateJwkThumbprint({ kty, n, e });
  const publicKey = { kty, n, e, kid, alg: "RS256", use: "sig" };
  return { signingKey: { ...signingKey, kid }, publicKey, accountKey };
}

function readKeys(path: string): KeyFile | undefined {
  try {
    const { bytes } = readCheckedFile(path, { maximumBytes: 64 * 1024, ownerOnly: true });
    return fileSchema.parse(JSON.parse(bytes.toString()));
  } catch (cause) {
    if ((cause as NodeJS.ErrnoException).code === "ENOENT") return undefined;
    const sentence = `The keys of this computer’s accounts can’t be used: ${path} is damaged.`;
    throw new Refusal(`${sentence} Move it away to begin with new accounts.`, { cause });
  }
}

async function makeKeys(path: string): Promise<KeyFile> {
  const { privateKey } = await generateKeyPair("RS256", { extractable: true });
  const keys = fileSchema.parse({
    format: 1,
    signingKey: await exportJWK(privateKey),
    accountKey: randomBytes(32).toString("base64url"),
  });
  replaceFile(path, JSON.stringify(keys), { onlyNew: true });
  return keys;
}
