import type { GoogleAccountState } from "@zundra/protocol/records/google-account";
import type { AccountUsage } from "../workbench/google/usage/account-usage.ts";
import type { ZundraGoogleAccount } from "../workbench/google/account/google-account.ts";
import type { DeviceEnrollments } from "./device-enrollment.ts";
import type { GoogleSignIn } from "./google-sign-in.ts";
import type { HandlersOf } from "./handlers.ts";

/** What the cloud asks for is answered elsewhere. */
type Answers = Omit<HandlersOf<"googleAccount">, "google-account:linked-text">;

export interface GoogleAccountServices {
  account: ZundraGoogleAccount;
  signIn: GoogleSignIn;
  usage: Pick<AccountUsage, "read">;
  enrollments: DeviceEnrollments;
  hasEngine: () => Promise<boolean>;
  /** Ends all that the account pays for, and removes it. */
  disconnect: () => Promise<void>;
}

/** Missing where this system's engine can't hold a Google account. Pages don't find these channels there. */
export function googleAccountOperations(services: GoogleAccountServices | undefined): Answers {
  const given = (): GoogleAccountServices => {
    if (!services) throw new Error("Google account access is unavailable.");
    return services;
  };
  return {
    async "google-account:prewarm"() {
      const installed = (await services?.hasEngine().catch(() => false)) ?? false;
      return { ready: installed, installed };
    },
    "google-account:connect": () => given().signIn.connect(),
    "google-account:refresh": () => given().account.readSettingsState(),
    "google-account:usage": (_page, options) =>
      given().usage.read({ force: options?.force === true }),
    "google-account:cancel": () => given().signIn.cancel(),
    async "google-account:disconnect"(): Promise<GoogleAccountState> {
      const { account, disconnect } = given();
      await disconnect();
      return account.snapshot();
    },
    "google-account:relay-credential"(page, uid, value) {
      page.checkAccount("Workspace identity changed.");
      const { enrollments } = given();
      if (value === undefined) return enrollments.read(uid);
      if (value === null) enrollments.forget(uid);
      else enrollments.write(uid, value);
      return value;
    },
  };
}
