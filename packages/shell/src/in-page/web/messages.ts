import type { WebKey, WebMenuRequest } from "../../views.ts";
import type { KeyPress } from "../overlay/menu-keys.ts";

/** What a page of the web lets us know, from each of its frames. Its own scripts don't see it. */
export type FromWeb =
  | { type: "title"; title: string }
  | { type: "icons"; addresses: readonly string[] }
  /** The focus came, went, or moved between the frames. */
  | { type: "focus-changed" }
  /** The document has been drawn for the first time, and gets keys from now on. */
  | { type: "drawn" }
  | { type: "full-screen"; fullScreen: boolean }
  | { type: "input"; by: "mouse" | "key" | "wheel" }
  /** The page leads to another program. */
  | { type: "outside"; address: string }
  /** The page gets it when it is given back; Escape it has got already, unless it ended a search. */
  | { type: "key"; id: number; key: WebKey; press: KeyPress; isHeld: boolean }
  /** The page has no use for a key that was given back. */
  | { type: "unused-key"; press: KeyPress }
  | { type: "menu"; request: WebMenuRequest };

/** What the main process calls in the isolated world, under the global `webPage`. */
export interface WebPageCalls {
  giveKey(id: number): void;
  /** Marks all that it finds. The nearest is the first that isn't above what the user sees. */
  search(text: string): { matches: number; nearest: number };
  /** It may lie in another frame: then none is here. */
  showMatch(at: number): void;
  endFind(): void;
}
