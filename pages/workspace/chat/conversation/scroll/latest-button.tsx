import { type RefObject, useEffect, useState } from "react";
import { IconButton } from "../../../kit/icon-button.tsx";
import { useTranslation } from "../../../store/language.tsx";

/** Pixels from the end from where one no longer sees the newest message. */
const far = 180;

interface LatestButtonProps {
  /** What scrolls, and what grows in it. */
  box: RefObject<HTMLElement | null>;
  content: RefObject<HTMLElement | null>;
  /** From then on the view follows what is said. */
  onFollow: () => void;
}

/** The way back to the newest message. */
export function LatestButton({ box, content, onFollow }: LatestButtonProps) {
  const { t } = useTranslation();
  const [isFar, setFar] = useState(false);
  useEffect(() => {
    const { current } = box;
    if (!current || !content.current) return undefined;
    const look = () =>
      setFar(current.scrollHeight - current.scrollTop - current.clientHeight > far);
    const growth = new ResizeObserver(look);
    growth.observe(current);
    growth.observe(content.current);
    current.addEventListener("scroll", look, { passive: true });
    return () => {
      growth.disconnect();
      current.removeEventListener("scroll", look);
    };
  }, [box, content]);
  if (!isFar) return null;
  return (
    <IconButton
      icon="chevronDown"
      className="latest-button"
      label={t("assistants.im.scrollToLatest")}
      onClick={onFollow}
    />
  );
}
