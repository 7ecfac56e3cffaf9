import { privatePlaces } from "@zundra/protocol/sharing";
import { expect, test } from "vitest";
import { cleanShareFile } from "./clean-share-file.ts";
import { cannotClean, needsReview } from "./cleaning.ts";

const places = privatePlaces({ home: "/home/ada" });
const rules = { places, placesInCode: places, redact: false };
const secret = Buffer.from("Key: AIzaSyD-1234567890abcdefghijklmnopqrs");

test("a file is cleaned aside, and what is wrong with it is told", async () => {
  const text = await cleanShareFile("text/plain", Buffer.from("In /home/ada/x.md"), rules);
  expect(text.toString()).toBe("In x.md");
  await expect(cleanShareFile("text/plain", secret, rules)).rejects.toThrow(needsReview);
});

test("a document that is called a text tells no more than others", async () => {
  const file = Buffer.from("%PDF-1.5\n1 0 obj\n<</Author(Ada)>>\nendobj\n");
  await expect(cleanShareFile("text/plain", file, rules)).rejects.toThrow(cannotClean);
});

test("a file that is made to take for ever is given up", async () => {
  const endless = Buffer.from(`%PDF-1.5\n${"(".repeat(1000)}`);
  await expect(cleanShareFile("application/pdf", endless, rules, 1)).rejects.toThrow(cannotClean);
});
