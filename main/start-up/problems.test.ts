import { keepAside } from "@zundra/system/damaged-file";
import { expect, test, vi } from "vitest";
import { Problems } from "./problems.ts";

test("the user hears of a file that can neither be read nor put aside", () => {
  vi.spyOn(console, "error").mockImplementation(() => {});
  const problems = new Problems();
  try {
    keepAside("/nowhere/list.json", new Error("It is damaged."));
  } catch (error) {
    problems.report(error);
  }
  const tell = vi.fn<(warning: string) => void>();
  problems.tellBy(tell);
  expect(tell.mock.calls).toEqual([[expect.stringContaining("Move it somewhere else")]]);
});
