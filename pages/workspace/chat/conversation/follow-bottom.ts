import { createContext, useContext } from "react";

/**
 * Called when something in the transcript has got another height: whoever reads at its end stays
 * there.
 */
export const FollowBottomContext = createContext<() => void>(() => {});

export const useFollowBottom = (): (() => void) => useContext(FollowBottomContext);
