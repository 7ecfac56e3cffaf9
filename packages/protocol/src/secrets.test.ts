import { expect, test } from "vitest";
import { workTime } from "../../../tests/work-time.ts";
import { credentialPath, credentialScanner, secretKindOf } from "./secrets.ts";

test.each([
  { secret: ["a/.env", ".ENV.local", "id_rsa.pub", "server.key.bak", "x/credentials", "a.tfvars"] },
  { secret: ["x/antigravity-oauth-token", "account-session.json", "gcp-key.json"] },
  { secret: [".ssh/config", "a\\.aws\\b", ".config/gh/hosts.yml", "my-service_account-1.json"] },
  { open: [".envrc", "id_rsa_old", "keys.txt", "monkey", ".config/git/ignore", "credentials.md"] },
])("tells credentials by their names", ({ secret = [], open = [] }) => {
  expect(secret.filter((path) => !credentialPath(path))).toEqual([]);
  expect(open.filter((path) => credentialPath(path))).toEqual([]);
});

test("every place knows the same names; what leaves the computer may not even be a copy", () => {
  const names = [".env", "id_ecdsa", "a.jks", ".git-credentials", "a.tfstate.backup", "a.key.bak"];
  expect(names.map(secretKindOf)).toEqual([
    "env_file",
    "private_key",
    "private_key",
    "credential_file",
    "credential_file",
    undefined,
  ]);
});

const jwt = `eyJ${"a".repeat(20)}.${"b".repeat(20)}.${"c".repeat(20)}`;

test.each([
  ["-----BEGIN RSA PRIVATE KEY-----", true],
  [`token=ghp_${"a".repeat(36)}`, true],
  [`AKIA${"A1".repeat(8)}`, true],
  [`Bearer ${jwt}`, true],
  ["-----BEGIN PUBLIC KEY-----", false],
  [`AKIA${"A1".repeat(9)}`, false],
  ["eyJ.a.b and ghp_short", false],
])("finds a secret in %j: %s", (text, found) => {
  const bytes = new TextEncoder().encode(`${"ä".repeat(40_000)}\n${text}\n`);
  const scanner = credentialScanner();
  const middle = bytes.length - Math.floor(text.length / 2);
  scanner.push(bytes.subarray(0, middle));
  expect(scanner.push(bytes.subarray(middle))).toBe(found);
});

test("a text made to be slow is scanned like any other", () => {
  const start = workTime();
  for (const piece of ["eyJ-", "eyJaaaaaaaaa.", "-----BEGIN ", "AKIA"]) {
    credentialScanner().push(new TextEncoder().encode(piece.repeat(100_000)));
  }
  expect(workTime() - start).toBeLessThan(1500);
});
