import { checkCatalog } from "@zundra/localization/check/check-catalog";
import { expect, test } from "vitest";
import { authBridgeLocales } from "./locales.ts";
import { texts } from "./texts.ts";

test("the page speaks 59 languages besides English, and keeps their rules", () => {
  const findings = Object.entries(authBridgeLocales).flatMap(([language, translation]) =>
    checkCatalog(language, JSON.stringify(translation), { english: texts }).map(
      ({ where, problem }) => `${language} ${where}: ${problem}`,
    ),
  );
  expect(Object.keys(authBridgeLocales)).toHaveLength(59);
  expect(findings).toEqual([]);
});
