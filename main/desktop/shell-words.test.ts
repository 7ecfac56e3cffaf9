import { expect, test, vi } from "vitest";
import { setLanguage, t } from "../texts.ts";
import { shellWords } from "./shell-words.ts";

vi.mock("node:fs", async (original) => ({
  ...(await original<object>()),
  readFileSync() {
    throw new Error("damaged");
  },
}));

test("menus run from left to right while their texts are English for want of others", () => {
  const log = vi.spyOn(console, "error").mockReturnValue();
  setLanguage("ar", []);
  expect(t("common.cancel")).toBe("Cancel");
  expect(shellWords()).toMatchObject({ language: "en", rightToLeft: false });
  expect(log).toHaveBeenCalledOnce();
  log.mockRestore();
});
