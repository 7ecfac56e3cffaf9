import { mkdtempSync, realpathSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { accountIdForEmail, parseCredentialExpiryMs } from "./credential.ts";
import { deviceRuntimeHome } from "./device-runtime-home.ts";

test("an account has one id, however its address is spelled", () => {
  expect(accountIdForEmail("Ana@Example.com")).toBe("8e43ca37701228e74983efdb");
});

test.each([
  [{ token: { expiry: "nonsense", expires_at: 1000 } }, 1_000_000],
  [{ token: [7], expiry: 10 ** 12 }, 10 ** 15],
  [{ token: "x", expiry_date: 10 ** 12 + 1 }, 10 ** 12 + 1],
  [{ token: { expiry: 0, expiry_date: -5 } }, undefined],
])("the end of %j is found", (content, expected) => {
  expect(parseCredentialExpiryMs(content)).toBe(expected);
});

test("a device's runtime has a home named after its owner", () => {
  const root = realpathSync(mkdtempSync(join(tmpdir(), "runtime-home-")));
  onTestFinished(() => rmSync(root, { recursive: true, force: true }));
  const [first, other] = ["a".repeat(64), "b".repeat(64)];
  const owner = join(root, "cloud-local-runtime", first, other);
  expect(deviceRuntimeHome(root, owner)).toBe(
    join(root, "runtime/zundra/acp/linked", first, other),
  );
  for (const wrong of [join(owner, ".."), owner.toUpperCase(), join(root, "other", first, other)]) {
    expect(() => deviceRuntimeHome(root, wrong)).toThrow("Invalid private Google runtime owner.");
  }
});
