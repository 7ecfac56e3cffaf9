import type { FirebaseOptions } from "@firebase/app";

export interface PlatformUser {
  uid: string;
  displayName: string | null;
  email: string | null;
  emailVerified: boolean;
  photoURL: string | null;
  refreshToken: string;
  /** `isNew`: not one that was given before. */
  getIdToken: (isNew: boolean) => Promise<string>;
}

export type SignInProvider = "google" | "apple";

/** The identity platform's client, as far as the workspace needs it. */
export interface PlatformClient {
  /** Resolves once it is known whether somebody is signed in. */
  ready: () => Promise<void>;
  user: () => PlatformUser | null;
  signInWithPopup: (provider: SignInProvider) => Promise<void>;
  /** Leaves the page for the provider. */
  signInWithRedirect: (provider: SignInProvider) => Promise<void>;
  /** Collects a sign-in for which the page was left. */
  redirectResult: () => Promise<void>;
  signOut: () => Promise<void>;
  onChange: (listener: () => void) => () => void;
}

/** Who is signed in stays so when the page is loaded anew. */
export async function connectToPlatform(options: FirebaseOptions): Promise<PlatformClient> {
  const [{ initializeApp }, platform] = await Promise.all([
    import("@firebase/app"),
    import("@firebase/auth"),
  ]);
  const { browserLocalPersistence, browserPopupRedirectResolver, OAuthProvider } = platform;
  const auth = platform.initializeAuth(initializeApp(options, "zundra-workspace"), {
    persistence: browserLocalPersistence,
    popupRedirectResolver: browserPopupRedirectResolver,
  });
  const providerOf = (name: SignInProvider) =>
    name === "apple" ? new OAuthProvider("apple.com") : new platform.GoogleAuthProvider();
  return {
    ready: () => auth.authStateReady(),
    user: () => auth.currentUser,
    async signInWithPopup(name) {
      await platform.signInWithPopup(auth, providerOf(name));
    },
    signInWithRedirect: (name) => platform.signInWithRedirect(auth, providerOf(name)),
    async redirectResult() {
      await platform.getRedirectResult(auth);
    },
    signOut: () => platform.signOut(auth),
    onChange: (listener) => platform.onAuthStateChanged(auth, listener),
  };
}
