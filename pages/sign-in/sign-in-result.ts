import type { GoogleSignIn } from "./identity-client.ts";

/** What the page hands to the program. */
export interface SignInResult {
  /** From the program, by way of the relay. */
  state?: string;
  idToken: string;
  refreshToken: string;
  googleAccessToken?: string;
  googleScopes?: readonly string[];
}

export async function signInResult(
  signIn: GoogleSignIn,
  scopes: readonly string[],
  state?: string,
): Promise<SignInResult> {
  const { refreshToken, googleAccessToken } = signIn;
  return {
    ...(state === undefined ? {} : { state }),
    idToken: await signIn.idToken(),
    refreshToken,
    ...(googleAccessToken ? { googleAccessToken, googleScopes: scopes } : {}),
  };
}

/** As Base64 that may stand in an address. */
export function encodeResult(result: SignInResult): string {
  const bytes = new TextEncoder().encode(JSON.stringify(result));
  const text = btoa(Array.from(bytes, (byte) => String.fromCharCode(byte)).join(""));
  return text.replaceAll("+", "-").replaceAll("/", "_").replace(/=+$/, "");
}

/** Gives nothing for a text that holds no complete result. */
export function decodeResult(text: string): object | undefined {
  try {
    const bytes = atob(text.replaceAll("-", "+").replaceAll("_", "/"));
    const json = new TextDecoder().decode(Uint8Array.from(bytes, (byte) => byte.charCodeAt(0)));
    const result = JSON.parse(json) as Partial<Record<keyof SignInResult, unknown>>;
    const isComplete =
      typeof result.idToken === "string" && typeof result.refreshToken === "string";
    return isComplete ? result : undefined;
  } catch {
    return undefined;
  }
}
