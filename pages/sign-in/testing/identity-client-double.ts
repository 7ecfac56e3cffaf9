import type { GoogleRequest, GoogleSignIn, IdentityClient } from "../identity-client.ts";
import type { SignInResult } from "../sign-in-result.ts";

/** What Google does at the next visits: an error code, an account's tokens, or nothing. */
declare const answers: (string | SignInResult | null)[];

async function nextAnswer(): Promise<GoogleSignIn | undefined> {
  const answer = answers.shift() ?? null;
  if (typeof answer === "string") throw Object.assign(new Error(answer), { code: answer });
  if (!answer) return undefined;
  const { idToken, refreshToken, googleAccessToken } = answer;
  return { idToken: async () => idToken, refreshToken, googleAccessToken };
}

/** Takes the place of the identity platform's client in the sign-in page. */
export async function createIdentityClient(
  configuration: Promise<unknown>,
): Promise<IdentityClient> {
  await configuration;
  return {
    signInWithPopup: async () => {
      const signedIn = await nextAnswer();
      if (!signedIn) throw new Error("Nothing came back.");
      return signedIn;
    },
    // Google is a short visit here: the tab comes back at once.
    signInWithRedirect: async ({ prompt }: GoogleRequest) => {
      sessionStorage.setItem("firebase:asked", prompt);
      location.reload();
    },
    redirectResult: nextAnswer,
    signOut: () => {},
  };
}
