import { useTranslation } from "../store/language.tsx";
import "./network-note.css";

/** Says that a page, which opened unasked, reaches nobody, and lets the user change that. */
export function NetworkNote({ allow }: { allow: (() => void) | undefined }) {
  const { t } = useTranslation();
  return (
    <div className="canvas-network-note">
      {t("local.canvas.offline")}
      {allow && (
        <button type="button" className="chip-button" onClick={allow}>
          {t("local.canvas.allowNetwork")}
        </button>
      )}
    </div>
  );
}
