import { createContext, useCallback, useContext, useState } from "react";

interface DisclosureScope {
  /** The chat and the turn, joined by a colon. */
  key: string;
  /** Opens the steps of the turn, so that what is inside can be seen. */
  expand: () => void;
}

/** Where the things stand that can be opened; the turn around them tells it. */
export const DisclosureContext = createContext<DisclosureScope>({ key: "", expand: () => {} });

const storageKey = (scope: string, id: string) => `zundra:disclosure:${scope}:${id}`;

function isOpen(key: string): boolean {
  try {
    return sessionStorage.getItem(key) === "open";
  } catch {
    return false;
  }
}

function remember(key: string, open: boolean): void {
  try {
    if (open) sessionStorage.setItem(key, "open");
    else sessionStorage.removeItem(key);
  } catch {
    // Then it is closed again after the next start.
  }
}

/** Whether a part of a turn is open, also after the page was loaded anew, and what changes that. */
export function useDisclosure(id: string): [open: boolean, toggle: () => void] {
  const key = storageKey(useContext(DisclosureContext).key, id);
  const [state, setState] = useState(() => ({ key, open: isOpen(key) }));
  const open = state.key === key ? state.open : isOpen(key);
  const toggle = useCallback(() => {
    remember(key, !open);
    setState({ key, open: !open });
  }, [key, open]);
  return [open, toggle];
}
