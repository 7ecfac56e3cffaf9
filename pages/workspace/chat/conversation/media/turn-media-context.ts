import { createContext, useContext } from "react";
import type { TurnMedia } from "./turn-media.ts";

/** What the tools of the turn around it found and made. */
export const TurnMediaContext = createContext<TurnMedia | undefined>(undefined);

export const useTurnMedia = (): TurnMedia | undefined => useContext(TurnMediaContext);
