import { expect, test } from "vitest";
import { serviceForTests } from "../service-for-tests.ts";
import { sha256 } from "./blob-store.ts";

const all = serviceForTests();
const bytes = Buffer.from("hello");
const hash = sha256(bytes);
const other = sha256(Buffer.from("other"), "base64");

test.for<[what: string, status: number, headers: object, sent?: string]>([
  ["with other bytes", 400, {}, "HELLO"],
  ["with more bytes", 403, { "content-length": "6" }, "hello!"],
  ["with another sum", 403, { "x-amz-checksum-sha256": other }],
  ["over what may be there", 400, { "if-none-match": "" }],
  ["with a token that is nobody's business here", 400, { authorization: "Bearer ada" }],
  ["from a foreign page", 400, { origin: "https://example.org" }],
])("an object can't be sent %s", async ([, status, changes, sent = "hello"]) => {
  const { url, headers } = all.ada.files.uploadObjects([{ sha256: hash, size: 5 }])[0]!;
  const answer = await all.client.blob("PUT", url, { ...headers, ...changes }, Buffer.from(sent));
  expect(answer.status).toBe(status);
  expect(all.service.takeFaults()).toHaveLength(1);
  expect(all.ada.files.readObject(hash)).toBeUndefined();
});

test("an address is good for its own object and method", async () => {
  all.ada.files.writeObject(hash, bytes);
  const url = all.ada.files.downloadObject(hash);
  expect((await all.client.blob("GET", url)).bytes).toEqual(bytes);
  expect((await all.client.blob("GET", url.replace(hash, "a".repeat(64)))).status).toBe(403);
  expect((await all.client.blob("PUT", url)).status).toBe(403);
  expect((await all.client.blob("GET", url.replace("=900", "=9000"))).status).toBe(403);
  expect(all.service.takeFaults()).toHaveLength(3);
});
