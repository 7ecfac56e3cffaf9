import type { CanvasItem } from "../../facts/artifacts/canvas-item.ts";
import { IconButton } from "../../kit/icon-button.tsx";
import { useTranslation } from "../../store/language.tsx";
import { useWorkspace } from "../../store/workspace-context.tsx";

/** Tells which page is heard, and silences it. */
export function TabSound({ tab }: { tab: CanvasItem }) {
  const { browser } = useWorkspace().store;
  const { t } = useTranslation();
  const { kind, webAudible, webMuted } = tab;
  if (kind !== "web" || (!webAudible && !webMuted)) return null;
  return (
    <IconButton
      icon={webMuted ? "volumeMute" : "volumeHigh"}
      className="canvas-tab-audio"
      label={t(webMuted ? "browser.unmuteTab" : "browser.muteTab")}
      onClick={() => browser.command(browser.browserTabIdFor(tab), "toggle-mute")}
    />
  );
}
