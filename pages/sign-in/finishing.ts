import { addressWith, errorAddress } from "./address.ts";
import type { Page } from "./page.ts";
import { programAt } from "./program.ts";
import { decodeResult } from "./sign-in-result.ts";
import { showSignedIn } from "./signed-in-view.ts";
import { show } from "./view.ts";

/** Hands the program what the relay has sent along in the address. */
export async function finishFromRelay(page: Page, encodedResult: string): Promise<void> {
  const { root, text, basePath, lang } = page;
  // The tokens must not stay in the address bar, nor in the history.
  history.replaceState(null, "", addressWith(basePath, { lang }));
  show(root, { heading: text("finishingHeading"), subtitle: text("returningDetail") });
  const result = decodeResult(encodedResult);
  if (result && (await programAt(basePath).complete(result))) showSignedIn(page);
  else location.replace(errorAddress(basePath, "failed", lang));
}
