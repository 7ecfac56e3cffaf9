import { useRef } from "react";
import type { MouseEvent, PointerEvent, ReactNode } from "react";

interface MediaGalleryCaptionProps {
  onPreview: () => void;
  children: ReactNode;
}

const farthestPress = 4;

/** Whether the user has marked some of the words, which is no wish to open anything. */
function holdsSelection(element: Element): boolean {
  const selection = getSelection();
  return selection !== null && !selection.isCollapsed && selection.containsNode(element, true);
}

/** The words under a picture: pressing them opens it, marking them doesn't. */
export function MediaGalleryCaption({ onPreview, children }: MediaGalleryCaptionProps) {
  const pressed = useRef<{ x: number; y: number; isMoved: boolean }>(null);
  const onPointerMove = ({ buttons, clientX, clientY }: PointerEvent) => {
    const start = pressed.current;
    if (!start || buttons === 0) return;
    start.isMoved ||= Math.hypot(clientX - start.x, clientY - start.y) > farthestPress;
  };
  const onClick = (event: MouseEvent<HTMLElement>) => {
    const { currentTarget, target, button, defaultPrevented } = event;
    const isMoved = pressed.current?.isMoved ?? false;
    const isOnControl =
      target instanceof Element && target.closest("a, button, [role=link], [role=button]");
    if (defaultPrevented || button !== 0 || isMoved || isOnControl) return;
    if (!holdsSelection(currentTarget)) onPreview();
  };
  return (
    // oxlint-disable-next-line jsx-a11y/click-events-have-key-events, jsx-a11y/no-noninteractive-element-interactions -- a short cut: the picture above is the button
    <figcaption
      onPointerDown={({ clientX, clientY }) => {
        pressed.current = { x: clientX, y: clientY, isMoved: false };
      }}
      onPointerMove={onPointerMove}
      onPointerCancel={() => {
        if (pressed.current) pressed.current.isMoved = true;
      }}
      onClick={onClick}
    >
      {children}
    </figcaption>
  );
}
