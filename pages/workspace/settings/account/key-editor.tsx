import { type ClipboardEvent, type FormEvent, useEffect, useRef, useState } from "react";
import { useBusyAction } from "../../kit/busy-action.ts";
import { IconButton } from "../../kit/icon-button.tsx";
import { useTranslation } from "../../store/language.tsx";
import { useWorkspace } from "../../store/workspace-context.tsx";
import { useEscape } from "../use-escape.ts";

/** Where Google hands out keys. */
const keyPage = "https://aistudio.google.com/apikey";

interface KeyEditorProps {
  isChecking: boolean;
  error: { error: string; isRejected: boolean } | undefined;
  /** Something else was typed. */
  onChange: () => void;
  cancel: () => void;
  save: (key: string) => unknown;
}

/** The field in which a key is typed or pasted. */
export function KeyEditor({ isChecking, error, onChange, cancel, save }: KeyEditorProps) {
  const { snapshot } = useWorkspace();
  const { t } = useTranslation();
  const [text, setText] = useState("");
  const [isShown, setShown] = useState(false);
  const input = useRef<HTMLInputElement>(null);
  const { hasKey } = snapshot;
  useEffect(() => {
    // Nobody can write while the key is checked, and its end gives the field back.
    if (!isChecking) input.current?.focus({ preventScroll: true });
  }, [isChecking]);
  useEscape(() => !isChecking && cancel());

  const change = (next: string) => {
    setText(next);
    onChange();
  };
  const paste = (event: ClipboardEvent<HTMLInputElement>) => {
    const pasted = event.clipboardData.getData("text");
    const { selectionStart, selectionEnd, value } = event.currentTarget;
    const isWhole = selectionStart === 0 && selectionEnd === value.length;
    if (!isWhole || !pasted.trim() || pasted.trim() === pasted) return;
    event.preventDefault();
    change(pasted.trim());
  };
  const submit = (event: FormEvent) => {
    event.preventDefault();
    if (text.trim() && !isChecking) void save(text.trim());
  };

  return (
    <form id="gemini-key-editor" className="key-editor" onSubmit={submit}>
      <span className="key-field">
        <input
          ref={input}
          id="apiKey"
          className="input"
          type={isShown ? "text" : "password"}
          autoComplete="off"
          spellCheck={false}
          dir="ltr"
          aria-label={t(hasKey ? "general.replaceKeyLabel" : "general.keyLabel")}
          placeholder={t(hasKey ? "general.newKeyPlaceholder" : "general.keyPlaceholder")}
          aria-describedby={error ? "apiKeyError" : "apiKeyHint"}
          aria-invalid={error?.isRejected}
          disabled={isChecking}
          value={text}
          onChange={(event) => change(event.target.value)}
          onPaste={paste}
        />
        {text && !isChecking && (
          <span className="key-field-buttons">
            <IconButton
              icon="eye"
              label={t(isShown ? "general.hideKey" : "general.showKey")}
              aria-pressed={isShown}
              onClick={() => {
                setShown(!isShown);
                input.current?.focus();
              }}
            />
            <IconButton
              icon="x"
              label={t("general.clearInput")}
              onClick={() => {
                change("");
                input.current?.focus();
              }}
            />
          </span>
        )}
      </span>
      <span className="key-buttons">
        <button
          type="button"
          id="cancelKeyEditor"
          className="button"
          disabled={isChecking}
          onClick={cancel}
        >
          {t("common.cancel")}
        </button>
        <button
          type="submit"
          id="saveKey"
          className="button primary"
          disabled={isChecking || !text.trim()}
        >
          {isChecking && <span className="spinner" />}
          {t(isChecking ? "general.keyChecking" : hasKey ? "general.updateKey" : "general.saveKey")}
        </button>
      </span>
      <p className="settings-note">
        {error ? (
          <span id="apiKeyError" className="settings-error" role="alert">
            {t(error.error)}
          </span>
        ) : (
          <span id="apiKeyHint">{t(hasKey ? "general.keyReplaceHint" : "local.key.place")}</span>
        )}{" "}
        <GetKeyLink />
      </p>
      {isChecking && <output className="visually-hidden">{t("general.keyChecking")}</output>}
    </form>
  );
}

function GetKeyLink() {
  const { store } = useWorkspace();
  const { t } = useTranslation();
  const { busy, run } = useBusyAction();
  const open = store.api?.app?.openExternal;
  if (!open) return null;
  return (
    <button
      type="button"
      className="link"
      disabled={busy}
      onClick={() => void run(() => open(keyPage))}
    >
      {t("general.getKey")}
    </button>
  );
}
