import { existsSync } from "node:fs";
import { join } from "node:path";
import { appSupport } from "@zundra/gateway/home";
import type { DesktopShell } from "@zundra/shell/desktop-shell";
import { writePrivateFile } from "../files/private-file.ts";

/**
 * Windows that can hold pages of the web take longer to open, so only those users get them who have once
 * wanted such a page. The file is empty: that it is there says it.
 */
const note = join(appSupport, "web-pages");

export const hasWantedWebPages = (): boolean => existsSync(note);

/**
 * The user wants a page of the web in the program. If `shell.views` is missing, it is there from the next start
 * on, where the browser can do that; until then the user's own browser has to show the page.
 */
export async function wantWebPages(shell: Pick<DesktopShell, "prepareViews">): Promise<void> {
  if (hasWantedWebPages()) return;
  writePrivateFile(note, "");
  await shell.prepareViews();
}
