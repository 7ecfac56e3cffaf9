import { expect, test } from "vitest";
import { readLanguages } from "./languages.ts";

test.each([
  [{ LANG: "de_AT.UTF-8" }, ["de-AT"]],
  [{ LANG: "en_US.UTF-8", LANGUAGE: "fr_CA:fr:en_US" }, ["fr-CA", "fr", "en-US"]],
  [{ LANG: "de_DE", LC_ALL: "sr_RS@latin" }, ["sr-RS"]],
  [{ LANG: "C.UTF-8", LANGUAGE: "fr" }, [new Intl.DateTimeFormat().resolvedOptions().locale]],
])("%o", (env, languages) => {
  expect(readLanguages(env, "linux")).toEqual(languages);
});
