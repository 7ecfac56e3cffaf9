import { mkdtempSync, readFileSync, renameSync, rmSync, statSync, symlinkSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { settings } from "@zundra/protocol/settings";
import { expect, onTestFinished, test, vi } from "vitest";
import { startGoogleAccount } from "../../../tests/doubles/google-account.ts";
import { GoogleWorkspaceConnection } from "./workspace-connection.ts";
import type { WorkspaceGrant } from "./workspace-grant.ts";

const scope = (name: string) => `https://www.googleapis.com/auth/${name}`;

async function openConnection() {
  const google = await startGoogleAccount();
  const root = mkdtempSync(join(tmpdir(), "zundra-google-"));
  const user = { uid: "ana", email: "ana@example.org" };
  const onChange = vi.fn<() => void>();
  const onGoogleWorkspaceConnected = vi.fn<() => Promise<void>>(() =>
    Promise.reject(new Error("The cloud is away.")),
  );
  const connection = new GoogleWorkspaceConnection(
    {
      client: { id: "client", secret: "secret" },
      addresses: { ...settings.google, tokenAddress: `${google.url}/token` },
      account: () => user,
      onGoogleWorkspaceConnected,
    },
    { root, onChange },
  );
  const path = connection.googleWorkspaceAuthPath;
  onTestFinished(async () => {
    vi.useRealTimers();
    await connection.stop();
    await google.close();
    rmSync(root, { recursive: true, force: true });
  });
  const connect = async (changes?: Record<string, string>) => {
    const page = await google.allow(await connection.connectGoogleWorkspace(), changes);
    return { status: page.status, text: await page.text() };
  };
  const saved = () => JSON.parse(readFileSync(path, "utf8")) as WorkspaceGrant;
  const token = (...scopes: string[]) =>
    connection.getGoogleWorkspaceAccessToken(scopes.map(scope));
  return { google, user, connection, path, connect, saved, token, onChange, root };
}

test("who has signed in at Google gets tokens for what was granted, and nobody else does", async () => {
  const { connect, connection, path, saved, token, onChange, user } = await openConnection();
  expect(connection.isGoogleWorkspaceConnected()).toBe(false);
  expect(await connect()).toMatchObject({
    status: 200,
    text: expect.stringContaining("Google Workspace is connected to Zundra.") as string,
  });
  expect(onChange).toHaveBeenCalledOnce();
  expect(statSync(path).mode & 0o777).toBe(0o600);
  expect(await token("drive.readonly", "tasks")).toBe(saved().token.access_token);
  expect(await token("contacts")).toBeUndefined();

  user.uid = "ben";
  expect(connection.isGoogleWorkspaceConnected()).toBe(false);
  expect(await token("tasks")).toBeUndefined();
});

test.each([
  ["a foreign state", { state: "guessed" }, 400, "sign-in was not completed"],
  ["no code", { code: "" }, 400, "sign-in was not completed"],
  ["a code that Google doesn't know", { code: "made up" }, 500, "Could not exchange"],
])(
  "the browser comes back with %s, and may not come again",
  async (_name, changes, status, text) => {
    const { google, connection, onChange } = await openConnection();
    const address = await connection.connectGoogleWorkspace();
    const answer = await google.allow(address, changes);
    expect(answer.status).toBe(status);
    expect(await answer.text()).toContain(text);
    await expect(google.allow(address)).rejects.toThrow("fetch failed");
    expect(onChange).not.toHaveBeenCalled();
  },
);

test("nothing is kept for an account that has gone meanwhile, or after the end", async () => {
  const { google, connection, user, path } = await openConnection();
  const address = await connection.connectGoogleWorkspace();
  user.uid = "ben";
  expect((await google.allow(address)).status).toBe(500);
  expect(() => statSync(path)).toThrow("ENOENT");
  const next = await connection.connectGoogleWorkspace();
  await connection.stop();
  await expect(google.allow(next)).rejects.toThrow("fetch failed");
});

test("a token is renewed shortly before its end, once for all who ask", async () => {
  const { google, connect, saved, token, connection } = await openConnection();
  await connect();
  const { token: first, scopes } = saved();
  const renewals = () => google.requests.length - 1;
  vi.useFakeTimers({ toFake: ["Date"], now: Date.parse(first.expiry) - 61_000 });
  expect(await token("tasks")).toBe(first.access_token);
  vi.setSystemTime(Date.parse(first.expiry) - 59_000);
  const [one, other] = await Promise.all([token("tasks"), token("drive.file")]);
  expect(one).toBe(other);
  expect(one).not.toBe(first.access_token);
  expect(renewals()).toBe(1);
  expect(saved()).toMatchObject({ scopes, token: { refresh_token: first.refresh_token } });

  vi.setSystemTime(Date.parse(saved().token.expiry));
  google.next = "refuse";
  expect(await token("tasks")).toBeUndefined();
  expect(connection.isGoogleWorkspaceConnected()).toBe(true);
});

test("an earlier refresh token stays, and a link in the file's place is no connection", async () => {
  const { google, connect, saved, path, connection, root } = await openConnection();
  await connect();
  const { refresh_token } = saved().token;
  google.next = { refresh_token: undefined };
  await connect();
  expect(saved().token.refresh_token).toBe(refresh_token);
  renameSync(path, join(root, "elsewhere"));
  symlinkSync(join(root, "elsewhere"), path);
  expect(connection.isGoogleWorkspaceConnected()).toBe(false);
});
