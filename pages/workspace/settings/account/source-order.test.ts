import { expect, test } from "vitest";
import { movedSource } from "./source-order.ts";

test("what can pay stands first, in the order that the user gave it", () => {
  const order = ["google-subscription", "google-api", "zundra-credits"] as const;
  const ready = ["google-api", "zundra-credits"] as const;
  expect(movedSource(order, ready, "zundra-credits", "google-api")).toEqual([
    "zundra-credits",
    "google-api",
    "google-subscription",
  ]);
  expect(movedSource(order, ready, "google-api", "google-subscription")).toEqual(order);
});
