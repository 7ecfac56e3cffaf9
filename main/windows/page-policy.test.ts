import { expect, test } from "vitest";
import { pagePolicy } from "./page-policy.ts";

test("pages run their own scripts alone, and reach nothing but the cloud's stream and files", () => {
  const streamOrigin = "https://stream.test";
  const policy = pagePolicy({ streamOrigin, blobHostSuffix: ".blobs.test" } as never);
  const rules = Object.fromEntries(
    policy.split("; ").map((rule) => [rule.split(" ")[0], rule.split(" ").slice(1)]),
  );
  expect(rules).toMatchObject({
    "default-src": ["'none'"],
    "script-src": ["'self'", "'wasm-unsafe-eval'"],
    "connect-src": ["'self'", "data:", "blob:", "wss://stream.test", "https://*.blobs.test"],
  });
});
