import { accountChanged } from "@zundra/protocol/page-api/arguments";
import type { DesktopIdentity } from "../workbench/accounts/desktop-identity.ts";

/** A fresh token of the account that work was begun for. Fails once another one is signed in, or none. */
export type AccountToken = () => Promise<string>;

type Identity = Pick<DesktopIdentity, "refreshIdToken"> & {
  /** Who is signed in. */
  account: () => string | undefined;
};

/**
 * Whoever acts for an account in the cloud asks again before each step, so that nothing that was begun for one account
 * goes on for another.
 */
export function createUploadIdentity({ account, refreshIdToken }: Identity) {
  return (uid: string): AccountToken =>
    async () => {
      const token = account() === uid ? await refreshIdToken() : null;
      if (!token || account() !== uid) throw new Error(accountChanged);
      return token;
    };
}
