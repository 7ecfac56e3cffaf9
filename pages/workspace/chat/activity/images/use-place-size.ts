import { useLayoutEffect, useRef, useState } from "react";
import type { RefObject } from "react";

interface PlaceSize {
  width: number;
  windowHeight: number;
}

/** How much room there is for pictures; measured before the first is painted. */
export function usePlaceSize(unmeasured: number): [RefObject<HTMLDivElement | null>, PlaceSize] {
  const place = useRef<HTMLDivElement>(null);
  const [size, setSize] = useState<PlaceSize>({ width: unmeasured, windowHeight: 900 });
  useLayoutEffect(() => {
    const element = place.current;
    if (!element) return undefined;
    const measure = () => {
      const width = element.clientWidth;
      if (width === 0) return;
      setSize((before) =>
        before.width === width && before.windowHeight === innerHeight
          ? before
          : { width, windowHeight: innerHeight },
      );
    };
    measure();
    const observer = new ResizeObserver(measure);
    observer.observe(element);
    addEventListener("resize", measure);
    return () => {
      observer.disconnect();
      removeEventListener("resize", measure);
    };
  }, []);
  return [place, size];
}
