import { useState } from "react";
import { useCopied } from "../../content/copy-button.tsx";
import { Icon } from "../../kit/icons/icon.tsx";
import { useTranslation } from "../../store/language.tsx";

/** The address to which mail for the assistants goes. Pressing it copies it. */
export function InboxAddressField({ address }: { address: string }) {
  const { t } = useTranslation();
  const [hasFailed, setFailed] = useState(false);
  const [copied, copy] = useCopied(
    () => {
      setFailed(false);
      return navigator.clipboard.writeText(address);
    },
    () => setFailed(true),
  );
  const action = t(copied ? "assistants.inboxCopied" : "common.copy");
  return (
    <>
      <button
        type="button"
        className="reach-address"
        dir="ltr"
        aria-label={`${action}: ${address}`}
        data-tooltip={copied ? action : `${t("assistants.inboxClaimTitle")} · ${action}`}
        onClick={copy}
      >
        <span>{address}</span>
        <Icon name={copied ? "check" : "copy"} />
      </button>
      {hasFailed && (
        <p className="reach-error" role="alert">
          {t("assistants.inboxCopyFailed")}
        </p>
      )}
    </>
  );
}
