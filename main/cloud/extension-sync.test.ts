import { chmodSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { serviceForTests } from "../../tests/doubles/workspace-service/service-for-tests.ts";
import { createUploadIdentity } from "./account-token.ts";
import { extensionSync } from "./extension-sync.ts";
import { createForwarder } from "./forward-request.ts";

const cloud = serviceForTests();
const skillId = `skill-${"0a".repeat(16)}`;
const server = (name: string) => ({ name, url: "https://tools.example.org", enabled: true });

let home: string;
let uid: string | undefined;
let sync: ReturnType<typeof extensionSync>;
beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), "extension-sync-"));
  uid = "ada";
  const account = () => uid;
  sync = extensionSync({
    home,
    account,
    uploadIdentity: createUploadIdentity({ account, refreshIdToken: async () => uid ?? null }),
    forward: createForwarder(cloud.service.url),
    deviceIdOf: () => "mill",
    snapshot: async () => ({
      entries: [
        {
          id: skillId,
          kind: "skill",
          name: "Tides",
          enabled: true,
          files: [{ path: "SKILL.md", data: "" }],
        },
      ],
      remoteMcp: [server("maps"), server("weather")],
      paths: { [skillId]: "/skills/tides" },
    }),
  });
});
afterEach(() => rmSync(home, { recursive: true }));

test("skills and servers go into the account's workspace; a server that is refused stays here", async () => {
  const { extensions } = cloud.ada;
  const refused = { name: "refuses", at: "POST /v1/workspace/extensions/mcp" } as const;
  cloud.service.strike({ ...refused, value: "409 mcp_unauthorized" });
  const paths = { [skillId]: "/skills/tides" };
  const errors = [expect.stringContaining("The maps MCP connection remains available only on")];
  expect(await sync()).toEqual({ source: "mill", errors, paths });
  expect(extensions.snapshots.get("mill")).toMatchObject([{ id: skillId }]);
  expect([...extensions.servers.keys()]).toEqual(["weather"]);
});

test("they go to the first account alone, and nothing is sent for another one", async () => {
  await expect(Promise.all([sync(), sync()])).resolves.toHaveLength(2);
  uid = "ben";
  await expect(sync()).rejects.toThrow("These local extensions belong to another account.");
  uid = undefined;
  await expect(sync()).rejects.toThrow("Connect this account before synchronizing extensions.");
  expect(cloud.service.account("ben").extensions.snapshots.size).toBe(0);
});

test("a file of ownership that others can write is left as it is", async () => {
  const file = join(home, "extensions-cloud-owner.json");
  writeFileSync(file, JSON.stringify({ format: 1, uid: "ada" }));
  chmodSync(file, 0o644);
  await expect(sync()).rejects.toThrow("The local extension ownership file was preserved.");
});

test("an account that leaves takes its synchronization along", async () => {
  const syncing = sync();
  uid = "ben";
  await expect(syncing).rejects.toThrow("Workspace identity changed.");
  expect(cloud.ada.extensions.snapshots.size).toBe(0);
});
