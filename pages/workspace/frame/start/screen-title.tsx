import { useLayoutEffect, useRef } from "react";
import type { ComponentProps } from "react";

/**
 * The heading of a screen that fills the page. The screen before it took the focus along; the
 * heading takes it up, so that the keyboard goes on here and the new screen is read out.
 */
export function ScreenTitle({ children, ...attributes }: ComponentProps<"h1">) {
  const title = useRef<HTMLHeadingElement>(null);
  useLayoutEffect(() => {
    if (document.activeElement === document.body) title.current?.focus({ preventScroll: true });
  }, []);
  return (
    <h1 ref={title} tabIndex={-1} {...attributes}>
      {children}
    </h1>
  );
}
