import { expect, test } from "vitest";
import { googleScopeSatisfied, normalizeScopes } from "./google-scopes.ts";

const google = (name: string) => `https://www.googleapis.com/auth/${name}`;

test.each([
  ["drive", "drive.metadata.readonly", true],
  ["drive", "drive.appdata", false],
  ["calendar", "calendar.events", true],
  ["calendar.events", "calendar", false],
])("a grant of %s for %s: %s", (granted, required, isEnough) => {
  expect(googleScopeSatisfied(new Set([google(granted)]), google(required))).toBe(isEnough);
});

test.each<[unknown, string[]]>([
  [
    ` email \t${google("drive.file")}  ${google("drive.file")}\nprofile`,
    ["email", google("drive.file"), "profile"],
  ],
  [
    ["a".repeat(257), "two words", 7, " email ", "a".repeat(256)],
    ["email", "a".repeat(256)],
  ],
  [null, []],
])("keeps usable scopes, each once (%#)", (scopes, kept) => {
  expect(normalizeScopes(scopes)).toEqual(kept);
});
