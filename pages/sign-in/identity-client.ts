import type { FirebaseOptions } from "@firebase/app";
import type { UserCredential } from "@firebase/auth";

/** What is asked of Google. */
export interface GoogleRequest {
  scopes: readonly string[];
  prompt: "consent" | "select_account";
  loginHint?: string | undefined;
}

/** Who has just signed in. */
export interface GoogleSignIn {
  idToken: () => Promise<string>;
  refreshToken: string;
  googleAccessToken: string | undefined;
}

/** The identity platform's client, as far as this page needs it. */
export interface IdentityClient {
  /** Fails with the `code` "auth/popup-closed-by-user" or "auth/popup-blocked", among others. */
  signInWithPopup: (request: GoogleRequest) => Promise<GoogleSignIn>;
  /** Leaves the page for Google. */
  signInWithRedirect: (request: GoogleRequest) => Promise<void>;
  /** Who signed in at Google, after the tab has come back. */
  redirectResult: () => Promise<GoogleSignIn | undefined>;
  /** Forgets the account. Nothing depends on its end. */
  signOut: () => void;
}

/**
 * Loads the client, while the configuration may still be on its way. What it must remember lasts as
 * long as the page, or as long as the tab.
 */
export async function createIdentityClient(
  configuration: Promise<FirebaseOptions>,
  memory: "page" | "tab",
): Promise<IdentityClient> {
  const [{ initializeApp }, platform, options] = await Promise.all([
    import("@firebase/app"),
    import("@firebase/auth"),
    configuration,
  ]);
  const { GoogleAuthProvider } = platform;
  const auth = platform.initializeAuth(initializeApp(options), {
    persistence:
      memory === "tab" ? platform.browserSessionPersistence : platform.inMemoryPersistence,
    popupRedirectResolver: platform.browserPopupRedirectResolver,
  });

  function providerFor({ scopes, prompt, loginHint }: GoogleRequest) {
    const provider = new GoogleAuthProvider();
    for (const scope of scopes) if (scope !== "openid") provider.addScope(scope);
    provider.setCustomParameters({
      prompt,
      include_granted_scopes: "true",
      ...(loginHint ? { login_hint: loginHint } : {}),
    });
    return provider;
  }

  function signInFrom(result: UserCredential): GoogleSignIn {
    return {
      idToken: () => result.user.getIdToken(),
      refreshToken: result.user.refreshToken,
      googleAccessToken: GoogleAuthProvider.credentialFromResult(result)?.accessToken,
    };
  }

  return {
    signInWithPopup: async (request) =>
      signInFrom(await platform.signInWithPopup(auth, providerFor(request))),
    signInWithRedirect: (request) => platform.signInWithRedirect(auth, providerFor(request)),
    redirectResult: async () => {
      const result = await platform.getRedirectResult(auth);
      return result?.user ? signInFrom(result) : undefined;
    },
    signOut: () => void platform.signOut(auth).catch(() => {}),
  };
}
