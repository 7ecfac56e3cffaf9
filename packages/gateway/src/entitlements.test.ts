import { mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import {
  EntitlementService,
  FileEntitlementBackend,
  FirestoreRestBackend,
} from "./entitlements.ts";

const terms = { welcomeCredits: 10_000, welcomeDays: 30, priceMultiplier: 1 };
let folder: string;
let path: string;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "zundra-entitlements-"));
  path = join(folder, "cloud-entitlements.json");
});
afterEach(() => {
  vi.useRealTimers();
  rmSync(folder, { recursive: true });
});

const service = () => new EntitlementService(new FileEntitlementBackend(path), terms);

test("an account gets its welcome credits once, and they end", async () => {
  vi.useFakeTimers({ now: Date.parse("2027-01-01T00:00:00Z") });
  const { summary } = await service().ensureUser({ uid: "ada" });
  expect(summary).toMatchObject({
    firebaseUid: "ada",
    planId: "free",
    credits: { balance: 10_000, buckets: { welcome: { expiresAt: "2027-01-31T00:00:00.000Z" } } },
  });
  vi.setSystemTime(Date.parse("2027-01-30T00:00:00Z"));
  expect(await service().ensureUser({ uid: "ada" })).toEqual({ summary });
  vi.setSystemTime(Date.parse("2027-02-01T00:00:00Z"));
  const later = await service().ensureUser({ uid: "ada" });
  expect(later.summary.credits).toMatchObject({ balance: 0, buckets: { welcome: { balance: 0 } } });
});

test("a damaged file gives nobody new credits, and is kept", async () => {
  writeFileSync(path, "{");
  await expect(service().ensureUser({ uid: "ada" })).rejects.toThrow("JSON");
  expect(readFileSync(path, "utf8")).toBe("{");
});

test("the cloud's record rules while the cloud answers with one of the account's", async () => {
  const file = new FileEntitlementBackend(path);
  const { summary } = await service().ensureUser({ uid: "ada" });
  const field = (value: unknown): unknown =>
    typeof value === "object" && value !== null
      ? { mapValue: { fields: fields(value) } }
      : { [typeof value === "number" ? "integerValue" : "stringValue"]: String(value) };
  const fields = (record: object) =>
    Object.fromEntries(Object.entries(record).map(([name, value]) => [name, field(value)]));
  const answers: (object | undefined)[] = [
    { fields: fields({ ...summary, planId: "pro" }) },
    { fields: fields({ ...summary, firebaseUid: "eve" }) },
    { error: { code: 404 } },
    undefined,
  ];
  const ask = async () => {
    const answer = answers.shift();
    if (!answer) throw new Error("offline");
    return Response.json(answer);
  };
  const cloud = new FirestoreRestBackend("project", ask, file);
  const plans = [];
  for (let turn = 0; turn < 4; turn += 1) plans.push((await cloud.read("ada"))?.planId);
  expect(plans).toEqual(["pro", "free", "free", "free"]);
});
