import { expect, test } from "vitest";
import { EndsOfWork } from "./ends-of-work.ts";

const fail = () => Promise.reject(new Error("no"));

test("a new key ends less than a new account, and a failure keeps nothing else from ending", async () => {
  const ends = new EndsOfWork();
  const ended: string[] = [];
  ends.add(
    { key: () => ended.push("Google’s work"), account: fail, signOut: fail },
    { account: () => ended.push("chats"), signOut: () => ended.push("everything") },
  );
  await ends.endKeyWork();
  await expect(ends.endAccountWork()).rejects.toThrow("no");
  await expect(ends.endAllWork()).rejects.toThrow("no");
  expect(ended).toEqual(["Google’s work", "chats", "everything"]);
});
