import { type SecretKind, secretKindOf } from "@zundra/protocol/secrets";

const envTemplate = /^\.env\.(?:example|sample|template|defaults|schema|dist)$/i;

/** What secret the name of a file or folder in a project speaks of. Templates of settings hold none. */
export const classifySecretFile = (name: string): SecretKind | undefined =>
  envTemplate.test(name) ? undefined : secretKindOf(name);

const readBytes = 64 * 1024;
const mostNames = 256;
const setting = /^[^\S\n]*(?:export[^\S\n]+)?([A-Za-z_][A-Za-z0-9_]{0,127})[^\S\n]*=/gm;

/** The names of the variables that a file of settings sets, never their values. */
export function extractEnvKeyNames(bytes: Uint8Array): string[] {
  const text = Buffer.from(bytes.subarray(0, readBytes)).toString("utf8");
  const names = new Set<string>();
  for (const [, name = ""] of text.matchAll(setting)) {
    if (names.size < mostNames) names.add(name);
  }
  return [...names];
}
