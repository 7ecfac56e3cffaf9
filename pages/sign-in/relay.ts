import type { FirebaseOptions } from "@firebase/app";
import { addressWith, errorAddress } from "./address.ts";
import { createIdentityClient, type IdentityClient } from "./identity-client.ts";
import type { Page } from "./page.ts";
import {
  forgetRequest,
  forgetSignIn,
  type RelayRequest,
  returnAddress,
  storedRequest,
  storeRequest,
} from "./relay-request.ts";
import { encodeResult, signInResult } from "./sign-in-result.ts";
import type { TextKey } from "./texts.ts";
import { show } from "./view.ts";

/**
 * Signs in for a program that has no client of its own at Google: the tab goes there, comes back, and
 * takes the result to the program's page. `request` is there on the way out only.
 */
export async function relay(page: Page, request: RelayRequest | undefined): Promise<void> {
  const { root, text, basePath } = page;
  const view = request
    ? show(root, { heading: text("title"), subtitle: text("redirectingGoogle") })
    : show(root, { heading: text("finishingHeading"), subtitle: text("returningDetail") });
  const say = (heading: TextKey, subtitle: TextKey) => {
    view.heading.textContent = text(heading);
    view.subtitle.textContent = text(subtitle);
  };

  try {
    const client = await createIdentityClient(configuration(basePath), "tab");
    if (request) await leaveForGoogle(client, request, basePath);
    else if (!(await returnToProgram(client, page))) {
      say("sessionExpiredHeading", "sessionExpiredDetail");
    }
  } catch {
    const kept = storedRequest(sessionStorage);
    forgetRequest(sessionStorage);
    if (kept) location.replace(errorAddressFor(kept, "failed", page));
    else say("startErrorHeading", "returnTryAgain");
  }
}

async function leaveForGoogle(
  client: IdentityClient,
  request: RelayRequest,
  basePath: string,
): Promise<void> {
  storeRequest(sessionStorage, request);
  // What the program has told is nobody else's business, so it must not show at Google.
  history.replaceState(null, "", basePath);
  await client.signInWithRedirect(request);
}

/** Gives `false` when no program waits for this tab. */
async function returnToProgram(client: IdentityClient, page: Page): Promise<boolean> {
  const request = storedRequest(sessionStorage);
  const signedIn = await client.redirectResult();
  forgetRequest(sessionStorage);
  if (!request || !signedIn) {
    client.signOut();
    if (request) location.replace(errorAddressFor(request, "cancelled", page));
    return request !== undefined;
  }
  const result = await signInResult(signedIn, request.scopes, request.state);
  forgetSignIn(sessionStorage);
  client.signOut();
  const address = addressWith(returnAddress(request), { lang: request.lang ?? page.lang });
  location.replace(`${address}#zundra_auth=${encodeResult(result)}`);
  return true;
}

function errorAddressFor(request: RelayRequest, kind: "cancelled" | "failed", page: Page): string {
  return errorAddress(returnAddress(request), kind, request.lang ?? page.lang);
}

/** From the page itself where the hosting site has put it there, else from beside the page. */
async function configuration(basePath: string): Promise<FirebaseOptions> {
  const inPage = firebaseOf(document.getElementById("zundra-firebase-config")?.textContent);
  if (inPage) return inPage;
  const response = await fetch(`${basePath}config.json`, { cache: "no-store" });
  const besidePage = firebaseOf(await response.text());
  if (!besidePage) throw new Error("This site has no sign-in configuration.");
  return besidePage;
}

function firebaseOf(json: string | null | undefined): FirebaseOptions | undefined {
  try {
    const { firebase } = JSON.parse(json ?? "") as { firebase?: unknown };
    return typeof firebase === "object" && firebase !== null ? firebase : undefined;
  } catch {
    return undefined;
  }
}
