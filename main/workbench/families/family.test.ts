import { expect, test } from "vitest";
import type { Families } from "../workbench.ts";
import { bringTogether, type Family } from "./family.ts";

/** Texts stand in for what families are. */
const familyOf = (make: Record<string, (all: Record<string, string>) => unknown>) =>
  ({ make }) as unknown as Family<keyof Families>;

test("members are made in the order in which they need each other, and each once", () => {
  const made: string[] = [];
  const note = (name: string) => (made.push(name), name);
  const first = familyOf({ chats: ({ store }) => note(`chats on ${store}`) });
  const second = familyOf({ store: () => note("store") });
  expect(bringTogether([first, second])).toEqual({ chats: "chats on store", store: "store" });
  expect(made).toEqual(["store", "chats on store"]);
});

test("two that can't be made without each other are named", () => {
  const family = familyOf({ chats: ({ store }) => store, store: ({ chats }) => chats });
  expect(() => bringTogether([family])).toThrow('"chats" is needed to make itself.');
});
