import { useState } from "react";
import { useTranslation } from "../../store/language.tsx";

interface SiteFormProps {
  label: string;
  placeholder: string;
  button: string;
  /** False when the text is no address: it stays, and that is said. */
  onSubmit: (text: string) => boolean;
}

/** A field for an address. */
export function SiteForm({ label, placeholder, button, onSubmit }: SiteFormProps) {
  const { t } = useTranslation();
  const [text, setText] = useState("");
  const [isInvalid, setInvalid] = useState(false);
  return (
    <form
      className="inline-form"
      noValidate
      onSubmit={(event) => {
        event.preventDefault();
        const isTaken = onSubmit(text);
        setInvalid(!isTaken);
        if (isTaken) setText("");
      }}
    >
      <input
        className="input"
        aria-label={label}
        aria-invalid={isInvalid || undefined}
        placeholder={placeholder}
        autoComplete="off"
        spellCheck={false}
        dir="ltr"
        value={text}
        onChange={({ target }) => {
          setText(target.value);
          setInvalid(false);
        }}
      />
      <button type="submit" className="button" disabled={!text.trim()}>
        {button}
      </button>
      {isInvalid && (
        <p className="settings-error" role="alert">
          {t("browser.invalidSite")}
        </p>
      )}
    </form>
  );
}
