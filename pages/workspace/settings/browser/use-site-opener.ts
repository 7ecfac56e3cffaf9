import { goOnInPage } from "../../content/links/go-on-in-page.ts";
import { useWorkspace } from "../../store/workspace-context.tsx";
import { parseSiteAddress } from "./browser-sites.ts";

/** Shows a site beside the chat, and leaves the settings for it. False when the text is no address. */
export function useSiteOpener(): (address: string) => boolean {
  const { store } = useWorkspace();
  return (address) => {
    const url = parseSiteAddress(address);
    if (!url) return false;
    store.ui.setUi({ settingsOpen: false });
    const { selected } = store.getSnapshot();
    store.canvas.openCanvas(
      {
        id: `browser-settings:${url.href}`,
        kind: "web",
        title: url.hostname,
        url: url.href,
        ...(selected && { chatId: selected }),
      },
      "preview",
    );
    goOnInPage(store);
    return true;
  };
}
