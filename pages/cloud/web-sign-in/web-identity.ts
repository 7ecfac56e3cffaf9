import type { FirebaseOptions } from "@firebase/app";
import { fromBase64 } from "../bytes.ts";
import {
  connectToPlatform,
  type PlatformClient,
  type PlatformUser,
  type SignInProvider,
} from "./platform-client.ts";

export interface WebSignInConfiguration {
  apiKey: string;
  appId: string;
  projectId: string;
  authDomain: string;
  expectedProjectId: string;
  expectedAuthDomain: string;
  /** Where the system itself serves the pages. */
  webHosts: readonly string[];
}

interface WebSignInOptions {
  /** Leave the page to sign in, where the system itself serves it. */
  useRedirect?: boolean;
  popupOnly?: boolean;
  connect?: (options: FirebaseOptions) => Promise<PlatformClient>;
  page?: Pick<Location, "protocol" | "hostname" | "assign">;
}

interface IdentityState {
  configured: true;
  status: "signed-in" | "signed-out";
  user: Omit<PlatformUser, "refreshToken" | "getIdToken"> | null;
}

const changed = () => new Error("Workspace identity changed");

const stateOf = (client: PlatformClient): IdentityState => {
  const user = client.user();
  return {
    configured: true,
    status: user ? "signed-in" : "signed-out",
    user: user && {
      uid: user.uid,
      displayName: user.displayName ?? "",
      email: user.email,
      emailVerified: user.emailVerified,
      photoURL: user.photoURL,
    },
  };
};

const freshToken = async (client: PlatformClient, user: PlatformUser) => {
  const token = await user.getIdToken(true);
  if (client.user() !== user) throw changed();
  return token;
};

/** Signs people in where the pages run in an ordinary browser, without the program. */
export function browserWorkspaceIdentity(
  configuration: WebSignInConfiguration,
  options: WebSignInOptions = {},
) {
  const { apiKey, appId, projectId, authDomain } = configuration;
  const { expectedProjectId, expectedAuthDomain, webHosts } = configuration;
  const isOwn = projectId === expectedProjectId && authDomain === expectedAuthDomain;
  if (!apiKey || !appId || !isOwn) throw new Error("Zundra cloud sign-in is not configured.");

  const { useRedirect = false, popupOnly = false, page = location } = options;
  const redirects = useRedirect && page.protocol === "https:" && webHosts.includes(page.hostname);
  const connect = options.connect ?? connectToPlatform;
  const connecting = connect({
    apiKey,
    appId,
    projectId,
    authDomain: redirects ? page.hostname : authDomain,
  });
  // Whoever asks for something hears of it.
  connecting.catch(() => undefined);

  let returned: Promise<void> | undefined;
  const readyClient = async () => {
    const client = await connecting;
    await client.ready();
    return client;
  };
  return {
    openExternalUrl: (address: string) => page.assign(address),
    identity: {
      async status(): Promise<IdentityState> {
        if (redirects) await (returned ??= (await connecting).redirectResult());
        return stateOf(await readyClient());
      },
      async signIn(provider: SignInProvider): Promise<IdentityState> {
        const client = await connecting;
        if (redirects && !popupOnly) await client.signInWithRedirect(provider);
        else await client.signInWithPopup(provider);
        return stateOf(client);
      },
      cancel: async () => stateOf(await connecting),
      async signOut(): Promise<IdentityState> {
        const client = await connecting;
        await client.signOut();
        return stateOf(client);
      },
      onChange(listener: (state: IdentityState) => void) {
        let isHeard = true;
        let stop: (() => void) | undefined;
        const follow = (client: PlatformClient) => {
          stop = isHeard ? client.onChange(() => listener(stateOf(client))) : undefined;
        };
        connecting.then(follow, () => undefined);
        return () => {
          isHeard = false;
          stop?.();
        };
      },
    },
    /** What pairs the extension in this browser with the account. */
    extensionSession: async () => {
      const client = await readyClient();
      const user = client.user();
      if (!user) return null;
      const idToken = await freshToken(client, user);
      const { uid, displayName, email, photoURL, refreshToken } = user;
      return {
        uid,
        displayName: displayName ?? "",
        ...(email && { email }),
        ...(photoURL && { photoURL }),
        idToken,
        refreshToken,
        expiresAt: endOf(idToken),
        apiKey,
      };
    },
    tokenFor: async (uid: string): Promise<string> => {
      const client = await readyClient();
      const user = client.user();
      if (user?.uid !== uid) throw changed();
      return freshToken(client, user);
    },
  };
}

/** In milliseconds since 1970. */
function endOf(token: string): number {
  const [, payload = ""] = token.split(".");
  const bytes = fromBase64(payload.replaceAll("-", "+").replaceAll("_", "/"));
  const { exp } = JSON.parse(new TextDecoder().decode(bytes)) as { exp: number };
  return exp * 1000;
}
