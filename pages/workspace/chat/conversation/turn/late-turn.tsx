import { type ReactNode, useRef, useState } from "react";
import { useNearView } from "../../../content/near-view.ts";

interface LateTurnProps {
  turnId: string;
  /** It waits until the reader comes near. What was drawn once stays. */
  isLate: boolean;
  children: ReactNode;
}

/** Whoever follows a search to the beginning of a long chat needs few of the thousand turns that come after it. */
export function LateTurn({ turnId, isLate, children }: LateTurnProps) {
  const place = useRef<HTMLElement>(null);
  const isNear = useNearView(place);
  const [isDrawn, setDrawn] = useState(!isLate);
  if (!isDrawn && (isNear || !isLate)) setDrawn(true);
  return isDrawn ? children : <article ref={place} className="turn" data-turn={turnId} />;
}
