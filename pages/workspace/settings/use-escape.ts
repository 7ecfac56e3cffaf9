import { useEffect, useRef } from "react";

/** Lets Escape end something inside the window of the settings, which would close otherwise. */
export function useEscape(end: () => void): void {
  const latest = useRef(end);
  useEffect(() => {
    latest.current = end;
  });
  useEffect(() => {
    const onKey = (event: KeyboardEvent) => {
      const isMenuOpen = document.getElementById("popover") !== null;
      if (event.key !== "Escape" || event.isComposing || isMenuOpen) return;
      event.preventDefault();
      event.stopImmediatePropagation();
      latest.current();
    };
    window.addEventListener("keydown", onKey, true);
    return () => window.removeEventListener("keydown", onKey, true);
  }, []);
}
