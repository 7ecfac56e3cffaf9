import { expect, test, vi } from "vitest";
import type { PlatformClient, PlatformUser } from "./platform-client.ts";
import { browserWorkspaceIdentity } from "./web-identity.ts";

const configuration = {
  apiKey: "key",
  appId: "app",
  projectId: "zundra",
  authDomain: "auth.example.org",
  expectedProjectId: "zundra",
  expectedAuthDomain: "auth.example.org",
  webHosts: ["app.example.org"],
};
const payload = Buffer.from(JSON.stringify({ exp: 7, name: "Zoë?>" })).toString("base64url");
const ada: PlatformUser = {
  uid: "ada",
  displayName: null,
  email: "ada@example.org",
  emailVerified: true,
  photoURL: null,
  refreshToken: "refresh",
  getIdToken: async () => `a.${payload}.c`,
};

interface Options {
  host?: string;
  useRedirect?: boolean;
  popupOnly?: boolean;
}

/** Stands in for the identity platform, at which Ada signs in. */
function platform({ host = "app.example.org", ...options }: Options = {}) {
  let user: PlatformUser | null = null;
  const signIn = vi.fn<(way: string) => void>(() => void (user = ada));
  const client: PlatformClient = {
    ready: async () => undefined,
    user: () => user,
    signInWithPopup: async (provider) => signIn(`popup ${provider}`),
    signInWithRedirect: async (provider) => signIn(`redirect ${provider}`),
    redirectResult: async () => undefined,
    signOut: async () => void (user = null),
    onChange: () => () => undefined,
  };
  const connect = vi.fn<(options: object) => Promise<PlatformClient>>(async () => client);
  const page = { protocol: "https:", hostname: host, assign: () => undefined };
  return {
    ...browserWorkspaceIdentity(configuration, { connect, page, ...options }),
    signIn,
    connect,
  };
}

test.each([
  [{ useRedirect: true }, "redirect apple", "app.example.org"],
  [{ useRedirect: true, popupOnly: true }, "popup apple", "app.example.org"],
  [{ useRedirect: true, host: "localhost" }, "popup apple", "auth.example.org"],
  [{}, "popup apple", "auth.example.org"],
] as [Options, string, string][])("%o signs in by %s at %s", async (options, way, authDomain) => {
  const { identity, signIn, connect } = platform(options);
  await identity.signIn("apple");
  expect(signIn).toHaveBeenCalledWith(way);
  expect(connect.mock.calls[0]?.[0]).toMatchObject({ authDomain });
  expect(await identity.status()).toMatchObject({ status: "signed-in", user: { uid: "ada" } });
});

test("tokens are given for whoever is signed in, and for nobody else", async () => {
  const { identity, tokenFor, extensionSession } = platform();
  expect(await extensionSession()).toBeNull();
  await identity.signIn("google");
  expect(await extensionSession()).toMatchObject({ displayName: "", expiresAt: 7000 });
  await expect(tokenFor("ben")).rejects.toThrow("Workspace identity changed");
  const asked = tokenFor("ada");
  await identity.signOut();
  await expect(asked).rejects.toThrow("Workspace identity changed");
});

test("nobody signs in at a project that isn't the system's own", () => {
  for (const wrong of [{ appId: "" }, { projectId: "other" }, { authDomain: "evil.example" }]) {
    expect(() => browserWorkspaceIdentity({ ...configuration, ...wrong })).toThrow(
      "Zundra cloud sign-in is not configured.",
    );
  }
});
