import { testSettings } from "@zundra/protocol/settings";
import { expect, test } from "vitest";
import { pagePolicy } from "../windows/page-policy.ts";
import { cloudServiceOf } from "./cloud-service.ts";

test.each([
  [undefined, undefined],
  ["https://cloud.example.org/", "https://cloud.example.org"],
  ["http://127.0.0.1:4000", "http://127.0.0.1:4000"],
  // The account's token would be readable on the way.
  ["http://cloud.example.org", undefined],
  ["cloud", undefined],
])("a service set as %s is asked at %s", (cloudUrl, origin) => {
  const service = cloudServiceOf({ cloudUrl, testAddresses: {} });
  expect([service?.origin, service?.streamOrigin]).toEqual([origin, origin]);
});

const connections = (policy: string) => /connect-src ([^;]*)/.exec(policy)?.[1];

test("pages connect to the stream and the files of a service that there is", () => {
  expect(connections(pagePolicy())).toBe("'self' data: blob:");
  expect(connections(pagePolicy({ ...testSettings.cloud, calendarHost: "", origin: "" }))).toBe(
    "'self' data: blob: wss://stream.zundra.test https://*.blobs.zundra.test",
  );
});
