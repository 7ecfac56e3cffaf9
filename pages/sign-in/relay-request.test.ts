import { expect, test } from "vitest";
import { defaultScopes, requestFromQuery } from "./relay-request.ts";
import { decodeResult, encodeResult } from "./sign-in-result.ts";

const id = "a".repeat(16);
const valid = { port: "1024", flow: id, state: id };
const read = (changes: Record<string, string>) =>
  requestFromQuery(new URLSearchParams({ ...valid, ...changes }));

test.each<Record<string, string>>([
  { port: "1023" },
  { port: "65536" },
  { port: "2000.5" },
  { flow: "a".repeat(15) },
  { flow: "a".repeat(81) },
  { state: `${id}/` },
])("the relay works for no program with %j", (changes) => {
  expect(read(changes)).toBeUndefined();
});

test("the relay asks for what the program wants, or for the usual", () => {
  const usual = {
    port: 1024,
    flow: id,
    state: id,
    scopes: defaultScopes,
    prompt: "select_account",
  };
  expect(read({ scopes: " \t", prompt: "Consent", login_hint: " ", lang: "system" })).toEqual(
    usual,
  );
  const more = { scopes: "openid  email", prompt: "consent", login_hint: "ana@a.test", lang: "de" };
  const wanted = {
    scopes: ["openid", "email"],
    prompt: "consent",
    loginHint: "ana@a.test",
    lang: "de",
  };
  expect(read(more)).toEqual({ ...usual, ...wanted });
});

test("a result comes through an address as it was, and half of one not at all", () => {
  const result = { state: "ÿ?>~", idToken: "i", refreshToken: "r" };
  expect(encodeResult(result)).toMatch(/^[\w-]+$/);
  expect(decodeResult(encodeResult(result))).toEqual(result);
  for (const text of ["", "%", btoa("null"), btoa('{"idToken":"i"}')]) {
    expect(decodeResult(text)).toBeUndefined();
  }
});
