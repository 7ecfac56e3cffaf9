import { join } from "node:path";
import { settings } from "@zundra/protocol/settings";
import type { DesktopIdentity } from "../workbench/accounts/desktop-identity.ts";
import {
  type GoogleClient,
  readGoogleClient,
} from "../workbench/accounts/sign-in-configuration.ts";
import type { GoogleWorkspaceOptions } from "../workbench/google/workspace-connection.ts";

const ownScopes = ["calendar.events", "tasks", "gmail.compose"].map(
  (name) => `https://www.googleapis.com/auth/${name}`,
);

const testClient: GoogleClient = { id: "test-client", secret: "test-secret" };

/** What agents need to work in the user's account at Google; nothing in a build without a client there. */
export function googleWorkspaceOptions(
  identity: DesktopIdentity,
  resourcesFolder: string,
  testAddress: string | undefined,
  connected: GoogleWorkspaceOptions["onGoogleWorkspaceConnected"],
): GoogleWorkspaceOptions | undefined {
  const client = testAddress
    ? testClient
    : readGoogleClient(join(resourcesFolder, "account-auth.json"));
  if (!client) return undefined;
  const { google } = settings;
  return {
    client,
    addresses: testAddress ? { ...google, tokenAddress: `${testAddress}/token` } : google,
    workspaceAddress: testAddress,
    account: () =>
      identity.hasActiveSession ? (identity.getState().user ?? undefined) : undefined,
    // An account of this computer's own has nothing at Google.
    isIdentityWorkspaceConnected: () => !identity.local && identity.hasGoogleScopes(ownScopes),
    accountToken: async (scopes) =>
      identity.local ? undefined : identity.getGoogleAccessToken(scopes),
    onGoogleWorkspaceConnected: connected,
  };
}
