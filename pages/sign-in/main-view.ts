import { addressWith } from "./address.ts";
import { createIdentityClient, type IdentityClient } from "./identity-client.ts";
import type { Page } from "./page.ts";
import { type Program, type ProgramConfiguration, programAt } from "./program.ts";
import { signInResult } from "./sign-in-result.ts";
import { showSignedIn } from "./signed-in-view.ts";
import type { TextKey } from "./texts.ts";
import { element, show } from "./view.ts";

interface Preparation {
  client: IdentityClient;
  configuration: ProgramConfiguration;
}

/** Where a sign-in begins, and where the user tries again after one that failed. */
export async function showMain(page: Page): Promise<void> {
  const { root, text, basePath, query } = page;
  const isLocal = query.get("account") === "local";
  const isForGoogle = query.get("provider") === "google";
  const error = query.get("error");
  const button = isLocal ? localButton(page) : googleButton(page);
  const { status } = show(root, {
    heading: text("title"),
    subtitle: text("subtitle"),
    actions: isForGoogle || error || isLocal ? [button] : [button, appleButton(page)],
  });
  const say = (key?: TextKey) => {
    status.textContent = key ? text(key) : "";
  };

  button.disabled = true;
  say("preparingStatus");
  const program = programAt(basePath);
  const prepared = await prepare(program).catch(() => undefined);
  if (!prepared) {
    say("unavailableStatus");
    return;
  }
  const { client, configuration } = prepared;
  button.disabled = false;
  say(statusAfter(error));
  button.addEventListener("click", () => void signIn(false));
  if (isForGoogle && !error) await signIn(true);

  async function signIn(isAutomatic: boolean) {
    // Until it is enabled again, the button takes no second click.
    button.disabled = true;
    if (configuration.directGoogleOAuth) {
      say(isLocal ? "openingSecureStatus" : "openingGoogleStatus");
      location.assign(addressWith(basePath, { provider: "google", lang: page.lang }));
      return;
    }
    try {
      await signInWithPopup(configuration.googleScopes);
    } catch (failure) {
      button.disabled = false;
      const isBlocked = (failure as { code?: unknown }).code === "auth/popup-blocked";
      say(isBlocked && isAutomatic ? undefined : statusFor(failure));
      // While disabled, the button lost the focus. The next key opens a popup that was blocked.
      if (isBlocked && isAutomatic) focusQuietly(button);
      else button.focus({ preventScroll: true });
    }
    client.signOut();
  }

  async function signInWithPopup(scopes: readonly string[]) {
    say("openingSecureStatus");
    const signedIn = await client.signInWithPopup({ scopes, prompt: "select_account" });
    say("finishingStatus");
    const result = await signInResult(signedIn, scopes);
    if (!(await program.complete(result))) throw new Error("The program took no result.");
    showSignedIn(page);
  }
}

async function prepare(program: Program): Promise<Preparation> {
  const asked = program.configuration();
  const firebase = asked.then((configuration) => configuration.firebase);
  const client = await createIdentityClient(firebase, "page");
  return { client, configuration: await asked };
}

function statusAfter(error: string | null): TextKey | undefined {
  if (error === "cancelled") return "cancelledStatus";
  return error === "failed" ? "failedStatus" : undefined;
}

function statusFor(failure: unknown): TextKey {
  const { code } = failure as { code?: unknown };
  if (code === "auth/popup-closed-by-user") return "popupClosedStatus";
  return code === "auth/popup-blocked" ? "popupBlockedStatus" : "incompleteReturnStatus";
}

/** The user has not moved the focus, so no ring says that it moved. */
function focusQuietly(button: HTMLElement): void {
  button.classList.add("quiet-focus");
  button.addEventListener("blur", () => button.classList.remove("quiet-focus"), { once: true });
  button.focus({ preventScroll: true });
}

const mark = (name: string) => element("span", { class: `mark ${name}`, "aria-hidden": "true" });

function googleButton({ text }: Page): HTMLButtonElement {
  const label = text("continueGoogle");
  return element("button", { id: "google", class: "primary" }, mark("google-mark"), label);
}

/** For the accounts of this computer, in which Google has no part. */
function localButton({ text }: Page): HTMLButtonElement {
  return element("button", { class: "primary" }, text("title"));
}

function appleButton({ text }: Page): HTMLButtonElement {
  return element(
    "button",
    { id: "apple", disabled: "", "aria-disabled": "true" },
    mark("apple-mark"),
    text("continueApple"),
    element("span", { class: "badge" }, text("soon")),
  );
}
