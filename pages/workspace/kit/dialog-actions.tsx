import { useTranslation } from "../store/language.tsx";

interface DialogActionsProps {
  /** What the button that does it says. */
  label: string;
  isBusy: boolean;
  /** Whether it can be done at all yet. */
  isReady?: boolean;
  cancel: () => void;
  act: () => void;
}

/** Ends a dialog: do it, or leave it. */
export function DialogActions({ label, isBusy, isReady = true, cancel, act }: DialogActionsProps) {
  const { t } = useTranslation();
  return (
    <div className="prompt-actions">
      <button type="button" className="button" disabled={isBusy} onClick={cancel}>
        {t("common.cancel")}
      </button>
      <button
        type="button"
        className="button primary"
        data-autofocus
        disabled={isBusy || !isReady}
        onClick={act}
      >
        {label}
      </button>
    </div>
  );
}
