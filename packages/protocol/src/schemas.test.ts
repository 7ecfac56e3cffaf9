import { expect, it } from "vitest";
import type { ZodMiniType } from "zod/mini";
import {
  httpsUrlSchema,
  portablePathSchema,
  recordIdSchema,
  safeIntegerSchema,
  timestampSchema,
} from "./schemas.ts";

it.each<[string, ZodMiniType, unknown[], unknown[]]>([
  [
    "ids",
    recordIdSchema,
    ["a", "_a.b:c-1", "a".repeat(192)],
    ["", ".a", "a b", "ä", "a\n", "a".repeat(193)],
  ],
  ["counts", safeIntegerSchema, [0, 2 ** 53 - 1], [-1, 1.5, 2 ** 53, "1"]],
  [
    "times",
    timestampSchema,
    ["2026-01-31T10:00:00Z", "2026-01-31T10:00:00.123+05:30"],
    ["2026-01-31", "2026-02-31T10:00:00Z", `2026-01-31T10:00:00.${"1".repeat(100)}Z`],
  ],
  [
    "addresses",
    httpsUrlSchema,
    ["https://a.example/b?c=%23"],
    ["http://a.example", "https://u@a.example", "https://a.example/#", "a.example"],
  ],
])("%s", (_name, schema, accepted, refused) => {
  expect(accepted.filter((value) => !schema.safeParse(value).success)).toEqual([]);
  expect(refused.filter((value) => schema.safeParse(value).success)).toEqual([]);
});

it("says what is wrong with a path", () => {
  const { error } = portablePathSchema.safeParse("../a");
  expect(error?.issues[0]?.message).toBe("Expected a portable workspace-relative path");
});
