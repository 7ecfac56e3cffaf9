import { useState } from "react";
import type { MouseEvent } from "react";

/** A right click shows what can be done with a picture, until the pointer leaves it. */
export function useContextActive() {
  const [isActive, setActive] = useState(false);
  return {
    isActive,
    handlers: {
      onContextMenu: (event: MouseEvent) => {
        event.preventDefault();
        setActive(true);
      },
      onPointerLeave: () => setActive(false),
    },
  };
}
