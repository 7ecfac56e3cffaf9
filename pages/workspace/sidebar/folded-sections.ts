import { useCallback, useEffect, useState } from "react";

const storageKey = "zundra.ui.foldedSections";

function storedSections(): string[] {
  try {
    const stored: unknown = JSON.parse(localStorage.getItem(storageKey) ?? "[]");
    return Array.isArray(stored) ? stored.filter((id) => typeof id === "string") : [];
  } catch {
    return [];
  }
}

function storeSections(sections: readonly string[]): void {
  try {
    localStorage.setItem(storageKey, JSON.stringify(sections));
  } catch {
    // It holds until the page closes.
  }
}

/** The sections that the user has folded, and how to fold one or open it again. */
export function useFoldedSections() {
  const [folded, setFolded] = useState(storedSections);
  useEffect(() => storeSections(folded), [folded]);
  const toggle = useCallback((id: string): void => {
    setFolded((before) => {
      const others = before.filter((other) => other !== id);
      return others.length < before.length ? others : [...before, id];
    });
  }, []);
  return { folded, toggle };
}
