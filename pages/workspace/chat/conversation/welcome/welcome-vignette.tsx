import { useState, useSyncExternalStore } from "react";
import type { CSSProperties } from "react";
import { useWorkspace } from "../../../store/workspace-context.tsx";
import type { WorkspaceController } from "../../../store/workspace-controller.ts";
import { DailyPictures } from "./daily-pictures.ts";
import "./welcome.css";

/** One for each page. */
const known = new WeakMap<WorkspaceController, DailyPictures>();

function picturesOf(store: WorkspaceController): DailyPictures {
  const pictures = known.get(store) ?? new DailyPictures(store.api);
  known.set(store, pictures);
  return pictures;
}

/** The picture of the day, and its light on the page. */
export function WelcomeVignette() {
  const { store } = useWorkspace();
  const [{ subscribe, today }] = useState(() => picturesOf(store));
  const picture = useSyncExternalStore(subscribe, today);
  if (!picture) return <div className="welcome-vignette is-pending" />;
  const { title, caption, glowTone, opticalHeight, lightSrc, darkSrc } = picture;
  return (
    <div
      className="welcome-vignette"
      style={{ "--vignette-h": `${opticalHeight}px` } as CSSProperties}
      data-tooltip={caption}
      data-tooltip-side="top"
      data-vignette-tone={glowTone}
    >
      <img
        className="welcome-vignette-img welcome-vignette-light"
        src={lightSrc}
        alt={title}
        draggable={false}
      />
      <img
        className="welcome-vignette-img welcome-vignette-dark"
        src={darkSrc}
        alt={title}
        draggable={false}
      />
    </div>
  );
}
