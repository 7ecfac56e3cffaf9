import type { Page } from "./page.ts";
import { programAt } from "./program.ts";
import { element, show } from "./view.ts";

/** Says that all is done, and gives the user's attention back to the program. */
export function showSignedIn({ root, text, basePath }: Page): void {
  const open = element("button", { id: "openApp", class: "primary" }, text("openApp"));
  show(root, {
    heading: text("signedInHeading"),
    subtitle: text("returningDetail"),
    status: text("closeTabNote"),
    actions: [open],
  });
  open.addEventListener("click", () => void focusProgram());
  // Browsers close only tabs that a script has opened; otherwise the view stays.
  window.close();
  setTimeout(() => window.close(), 120);

  async function focusProgram() {
    open.disabled = true;
    // The program answers here for a few seconds more; later the system has to find it.
    if (!(await programAt(basePath).focus())) location.href = "zundra://auth-complete";
    open.disabled = false;
    // Disabled, it lost the focus.
    open.focus();
  }
}
