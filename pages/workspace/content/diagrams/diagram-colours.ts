import { useSyncExternalStore } from "react";
import type { DiagramColours } from "../../../sandboxes/diagram-messages.ts";

/** What a name of our tokens stands for at the moment; only an element can tell. */
function readColours(): DiagramColours {
  const probe = document.createElement("span");
  document.body.append(probe);
  const style = getComputedStyle(probe);
  const colourOf = (token: string) => {
    probe.style.color = `var(${token})`;
    return style.color;
  };
  const colours = {
    ground: colourOf("--ground"),
    inset: colourOf("--ground-inset"),
    text: colourOf("--text"),
    soft: colourOf("--text-soft"),
    border: colourOf("--border-strong"),
    isDark: document.documentElement.dataset.theme === "dark",
  };
  probe.remove();
  return colours;
}

let colours: DiagramColours | undefined;
let known: string | undefined;

/** Read once for each theme: the same object as long as that stays. */
export function currentColours(): DiagramColours {
  const theme = document.documentElement.dataset.theme ?? "";
  if (!colours || theme !== known) {
    colours = readColours();
    known = theme;
  }
  return colours;
}

function subscribe(listener: () => void): () => void {
  const observer = new MutationObserver(listener);
  observer.observe(document.documentElement, { attributeFilter: ["data-theme"] });
  return () => observer.disconnect();
}

export const useDiagramColours = (): DiagramColours =>
  useSyncExternalStore(subscribe, currentColours);
