import { SECRET_PATTERN } from "../secrets.ts";

/** The known forms, each to its end: they are recognised by how they begin. */
const knownForms = new RegExp(
  [
    String.raw`-----BEGIN [A-Z0-9 ]{0,40}PRIVATE KEY(?:[^]{0,8192}?-----END [A-Z0-9 ]{0,40}PRIVATE KEY-----|-{0,5}(?:\s*[\w+/=]{16,})*)`,
    String.raw`(?:${SECRET_PATTERN.source})[\w-]*(?:\.[\w-]+)*`,
  ].join("|"),
  "g",
);

const named = "password|passwd|passphrase|secret|token|api[_-]?key|access[_-]?key";
/** What words around it call a secret: `token=…`, `Bearer …`, `https://name:…@host`. */
const namedValues = new RegExp(
  [
    // With letters and digits: "token: string" is none.
    String.raw`((?:${named})["']?\s{0,3}[:=]\s{0,3}["'\x60]?)(?=[^\s"'\x60]{0,64}\d)(?=[^\s"'\x60]{0,64}[a-z])[^\s"'\x60,;]{8,}`,
    String.raw`(\bBearer\s{1,3})[\w.~+/=-]{16,}`,
    String.raw`(:\/\/[^\s/:@]{0,100}:)[^\s/@]{1,200}(?=@)`,
  ].join("|"),
  "gi",
);

const covered = "[redacted]";

/** Covers passwords, keys and tokens. */
export const withoutCredentials = (text: string): string =>
  text
    .replace(knownForms, covered)
    .replace(
      namedValues,
      (_found, name?: string, bearer?: string, address?: string) =>
        (name ?? bearer ?? address ?? "") + covered,
    );

/** Whether a text may hold a password, key or token. */
export function hasCredentials(text: string): boolean {
  return text.search(knownForms) >= 0 || text.search(namedValues) >= 0;
}
