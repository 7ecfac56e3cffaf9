import { type FormEvent, type ReactNode, useId } from "react";
import { useTranslation } from "../store/language.tsx";
import { Dialog } from "./dialog.tsx";
import { IconButton } from "./icon-button.tsx";

interface TitledDialogProps {
  title: string;
  /** Stands under the title, and is read out after it. */
  message?: string | undefined;
  children?: ReactNode;
  className?: string;
  isBusy?: boolean;
  /** Nothing closes it now. */
  isStuck?: boolean;
  closeLabel?: string;
  onClose: () => void;
  /** Makes a form of it. */
  onSubmit?: (event: FormEvent) => void;
}

/** A dialog with a title and a button to close it. */
export function TitledDialog({
  title,
  message,
  children,
  className = "dialog",
  isBusy = false,
  isStuck = isBusy,
  closeLabel,
  onClose,
  onSubmit,
}: TitledDialogProps) {
  const { t } = useTranslation();
  const id = useId();
  const close = () => {
    if (!isStuck) onClose();
  };
  const content = (
    <>
      <div className="prompt-header">
        <h2 id={`${id}-title`}>{title}</h2>
        <IconButton
          icon="x"
          label={closeLabel ?? t("common.close")}
          disabled={isStuck}
          onClick={close}
        />
      </div>
      {message && (
        <p id={`${id}-message`} className="prompt-message">
          {message}
        </p>
      )}
      {children}
    </>
  );
  return (
    <Dialog
      labelledBy={`${id}-title`}
      describedBy={message && `${id}-message`}
      className={className}
      onClose={close}
    >
      {onSubmit ? (
        <form className="prompt-dialog" onSubmit={onSubmit} aria-busy={isBusy}>
          {content}
        </form>
      ) : (
        <div className="prompt-dialog" aria-busy={isBusy}>
          {content}
        </div>
      )}
    </Dialog>
  );
}
