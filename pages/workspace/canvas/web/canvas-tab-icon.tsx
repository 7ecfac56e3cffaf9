import { useState } from "react";
import type { CanvasItem } from "../../facts/artifacts/canvas-item.ts";
import { Icon } from "../../kit/icons/icon.tsx";

/** The icon that a page has chosen for itself. */
export function CanvasTabIcon({ tab }: { tab: Pick<CanvasItem, "favicon" | "webLoading"> }) {
  const { favicon, webLoading } = tab;
  const [broken, setBroken] = useState<string>();
  if (favicon && favicon !== broken) {
    return (
      <img
        className="icon canvas-tab-favicon"
        src={favicon}
        alt=""
        referrerPolicy="no-referrer"
        onError={() => setBroken(favicon)}
      />
    );
  }
  return webLoading ? <span className="spinner" /> : <Icon name="globe" />;
}
