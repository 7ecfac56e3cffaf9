import { useLayoutEffect, useRef, useState } from "react";
import type { FormEvent, ReactNode } from "react";
import { friendlyErrorText } from "../facts/errors/error-feedback.ts";
import { useTranslation } from "../store/language.tsx";
import { Icon, type IconName } from "./icons/icon.tsx";
import { TitledDialog } from "./titled-dialog.tsx";

export interface PromptDialogOptions {
  title: string;
  message?: string | undefined;
  content?: ReactNode;
  /** Its content is no wider than a question. */
  isSmall?: boolean;
  /** Shows a text field with this label. */
  label?: string | undefined;
  initial?: string | undefined;
  placeholder?: string | undefined;
  tone?: "default" | "danger" | "warning" | undefined;
  /** The same as the tone "danger". */
  danger?: boolean | undefined;
  confirm?: string | undefined;
  /** Without it there is nothing to confirm. A failure is shown, and the dialog stays open. */
  submit?: ((value: string) => unknown) | undefined;
  /** There is nothing to submit yet. */
  isIncomplete?: boolean;
  /** Calls off what was submitted. Without it, nothing closes the dialog while that runs. */
  cancel?: () => void;
  /** Another way to the same; the dialog stays open when it was given up. */
  other?: { icon: IconName; label: string; act: () => Promise<boolean> };
}

/** Awaits what is done. */
function useSubmit(close: () => void) {
  const { t } = useTranslation();
  const [busy, setBusy] = useState(false);
  const [error, setError] = useState("");

  async function run(act: () => unknown) {
    if (busy) return;
    setBusy(true);
    setError("");
    try {
      if ((await act()) === false) setBusy(false);
      else close();
    } catch (failure) {
      setError(friendlyErrorText(failure, t));
      setBusy(false);
    }
  }

  return { busy, error, run };
}

/** A question with a confirm button, and where it is asked for a line of text. */
export function PromptDialog({
  options,
  close,
}: {
  options: PromptDialogOptions;
  close: () => void;
}) {
  const { title, message, content, label, initial = "", placeholder, confirm, submit } = options;
  const { isIncomplete = false, isSmall = !content, cancel, other } = options;
  const tone = options.danger ? "danger" : (options.tone ?? "default");
  const { t } = useTranslation();
  const [value, setValue] = useState(initial);
  const field = useRef<HTMLInputElement>(null);
  // Whoever gives a new name types over the old one, and goes on from what is only its beginning.
  useLayoutEffect(() => {
    const { current } = field;
    if (current && !current.value.endsWith("/")) current.select();
    else current?.setSelectionRange(current.value.length, current.value.length);
  }, []);
  const { busy, error, run } = useSubmit(close);
  const isStuck = busy && !cancel;
  const leave = () => {
    if (busy) cancel?.();
    close();
  };

  const onSubmit = (event: FormEvent) => {
    event.preventDefault();
    void run(async () => {
      await submit?.(value);
    });
  };

  return (
    <TitledDialog
      title={title}
      message={message}
      className={isSmall ? "dialog small" : "dialog"}
      isBusy={busy}
      isStuck={isStuck}
      onClose={leave}
      onSubmit={onSubmit}
    >
      {label !== undefined && (
        <label className="prompt-field">
          <span>{label}</span>
          <input
            ref={field}
            data-autofocus
            className="input"
            dir="auto"
            value={value}
            placeholder={placeholder}
            maxLength={120}
            onChange={(event) => setValue(event.target.value)}
          />
        </label>
      )}
      {content}
      {error && (
        <p className="prompt-error" role="alert">
          {error}
        </p>
      )}
      <div className="prompt-actions">
        {other && (
          <button
            type="button"
            className="button prompt-aside"
            disabled={busy}
            onClick={() => void run(other.act)}
          >
            <Icon name={other.icon} />
            {other.label}
          </button>
        )}
        <button
          data-autofocus={label === undefined || undefined}
          type="button"
          className="button"
          disabled={isStuck}
          onClick={leave}
        >
          {t("common.cancel")}
        </button>
        {submit && (
          <button
            type="submit"
            className={`button primary ${tone}`}
            disabled={busy || isIncomplete}
          >
            {confirm ?? t("common.save")}
          </button>
        )}
      </div>
    </TitledDialog>
  );
}
