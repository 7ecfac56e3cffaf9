import { useEffect, useState } from "react";
import type { RefObject } from "react";
import { IconButton } from "../../kit/icon-button.tsx";
import { useTranslation } from "../../store/language.tsx";

/** Pixels from the end from where one no longer sees the newest message. */
const far = 180;

interface LatestButtonProps {
  /** What scrolls. */
  box: RefObject<HTMLElement | null>;
  /** From then on the view follows what is said. */
  onFollow: () => void;
}

/** The way back to the newest message. */
export function LatestButton({ box, onFollow }: LatestButtonProps) {
  const { t } = useTranslation();
  const [isFar, setFar] = useState(false);
  useEffect(() => {
    const { current } = box;
    if (!current) return undefined;
    const look = () =>
      setFar(current.scrollHeight - current.scrollTop - current.clientHeight > far);
    look();
    current.addEventListener("scroll", look, { passive: true });
    return () => current.removeEventListener("scroll", look);
  }, [box]);
  if (!isFar) return null;
  return (
    <IconButton
      icon="chevronDown"
      className="im-latest"
      label={t("assistants.im.scrollToLatest")}
      onClick={() => {
        onFollow();
        setFar(false);
        box.current?.scrollTo({ top: box.current.scrollHeight, behavior: "smooth" });
      }}
    />
  );
}
