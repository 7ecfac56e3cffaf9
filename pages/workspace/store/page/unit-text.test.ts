import { afterEach, expect, test, vi } from "vitest";
import { formatUnitShort } from "./unit-text.ts";

afterEach(() => vi.unstubAllGlobals());

test.each([
  ["", ["90s", "2mo"]],
  ["de", ["90 Sek.", "2 M"]],
])("a span of time is short in every language (%s)", (lang, texts) => {
  vi.stubGlobal("document", { documentElement: { lang } });
  expect([formatUnitShort(90, "second"), formatUnitShort(2, "month")]).toEqual(texts);
});
