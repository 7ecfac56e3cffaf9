/// <reference types="vite/types/importMeta.d.ts" />
import { expect, test } from "vitest";
import { checkCatalog } from "./check/check-catalog.ts";
import { messageKeys } from "./message-keys.ts";
import { messages } from "./messages.ts";

/** A text as `message-keys.ts` writes it: `*` behind a counted key, then its placeholders. */
function outline(key: string): string {
  const message = messages[key] ?? "";
  const counted = typeof message !== "string";
  const placeholders = (counted ? message.other : message).match(/\{\w+\}/g) ?? [];
  return key + (counted ? "*" : "") + [...new Set(placeholders)].join("");
}

function expectedOutlines(): string[] {
  let family = "";
  return messageKeys
    .trim()
    .split(/\s+/)
    .flatMap((word) => {
      if (!word.endsWith(":")) return [`${family}.${word}`];
      family = word.slice(0, -1);
      return [];
    });
}

test("the English texts have exactly the keys, plurals and placeholders that others rely on", () => {
  const expected = expectedOutlines();
  expect(expected).toHaveLength(3301);
  const shared = Object.keys(messages).filter((key) => !key.startsWith("local."));
  expect(shared.map(outline).toSorted()).toEqual(expected.toSorted());
});

const translations = import.meta.glob<string>("./locales/*.json", {
  query: "?raw",
  import: "default",
  eager: true,
});

test.each([["en", JSON.stringify(messages)], ...Object.entries(translations)])(
  "the texts of %s keep the rules",
  (path, json) => {
    const language = path.replace(/^.*\/|\.json$/g, "");
    expect(checkCatalog(language, json)).toEqual([]);
  },
);
