import { type ReactNode, useEffect, useRef } from "react";
import { RenderBoundary } from "../../kit/render-boundary.tsx";
import { useTranslation } from "../../store/language.tsx";
import { ScreenTitle } from "./screen-title.tsx";

interface RenderErrorScreenProps {
  /** Where the user is: somewhere else the page is drawn again by itself. */
  resetKey: string;
  /** `isAgain` once trying it anew hasn't helped. */
  onReset: (isAgain: boolean) => void;
  children: ReactNode;
}

/** Keeps the page usable when what it shows can't be drawn. */
export function RenderErrorScreen({ resetKey, onReset, children }: RenderErrorScreenProps) {
  const isPartMissing = useRef(false);
  const triedAt = useRef<string>(undefined);
  useEffect(() => {
    const missPart = () => {
      isPartMissing.current = true;
    };
    window.addEventListener("vite:preloadError", missPart);
    return () => window.removeEventListener("vite:preloadError", missPart);
  }, []);

  const reset = () => {
    // A part that once failed to load isn't asked for again, and after an update it has another name.
    if (isPartMissing.current) {
      location.reload();
      return false;
    }
    onReset(triedAt.current === resetKey);
    triedAt.current = resetKey;
    return true;
  };
  return (
    <RenderBoundary
      resetKey={resetKey}
      renderFallback={(retry) => <RenderError onRetry={() => reset() && retry()} />}
    >
      {children}
    </RenderBoundary>
  );
}

function RenderError({ onRetry }: { onRetry: () => void }) {
  const { t } = useTranslation();
  return (
    <main className="start-page">
      <div className="title-strip" />
      <section className="start-message" role="alert">
        <ScreenTitle>{t("error.interfaceTitle")}</ScreenTitle>
        <p>{t("error.interfaceBody")}</p>
        <button type="button" className="button primary" onClick={onRetry}>
          {t("error.interfaceRetry")}
        </button>
      </section>
    </main>
  );
}
