import { settings } from "@zundra/protocol/settings";
import { type FormEvent, type KeyboardEvent, useEffect, useId, useRef, useState } from "react";
import { usePersonalBotsApi } from "../../kit/assistants/assistants-context.ts";
import { useTranslation } from "../../store/language.tsx";
import { useHandleLookup } from "./use-handle-lookup.ts";

const longestHandle = 32;

interface InboxClaimProps {
  botId: string;
  titleId: string;
  isExpanded: boolean;
  /** It is claimed, now or long ago. */
  onAddress: (address: string) => void;
  onClaimed?: (() => void) | undefined;
}

/** The form with which the account gets an address for mail to its assistants, once and for good. */
export function InboxHandleClaim({ botId, titleId, isExpanded, ...props }: InboxClaimProps) {
  const { onAddress, onClaimed } = props;
  const { t } = useTranslation();
  const api = usePersonalBotsApi();
  const field = useRef<HTMLInputElement>(null);
  const button = useRef<HTMLButtonElement>(null);
  const description = useId();
  const [isClaiming, setClaiming] = useState(false);
  const [hasFailed, setFailed] = useState(false);
  const lookup = useHandleLookup(api?.inboxHandle, onAddress);
  const { handle, isFree, isTaken } = lookup;

  useEffect(() => {
    if (isExpanded) field.current?.focus();
  }, [isExpanded]);

  const claim = async (event: FormEvent) => {
    event.preventDefault();
    if (!isFree || isClaiming) return;
    setClaiming(true);
    setFailed(false);
    try {
      const claimed = await api?.claimInbox?.(botId, handle);
      if (!claimed?.address) throw new Error("No address came.");
      onAddress(claimed.address);
      onClaimed?.();
    } catch {
      setFailed(true);
    } finally {
      setClaiming(false);
    }
  };
  /** It is for good, so that whoever only ends their typing isn't taken at their word. */
  const onKey = (event: KeyboardEvent) => {
    if (event.key !== "Enter") return;
    event.preventDefault();
    button.current?.focus();
  };
  const problem = isTaken
    ? t("assistants.inboxTaken")
    : lookup.hasFailed || hasFailed
      ? t("assistants.inboxClaimFailed")
      : "";

  return (
    <form className="inbox-form" aria-labelledby={titleId} onSubmit={(event) => void claim(event)}>
      <p id={description}>{t("assistants.inboxClaimDescription")}</p>
      <div className="inbox-handle" dir="ltr">
        <input
          ref={field}
          className="input"
          value={handle}
          maxLength={longestHandle}
          placeholder={t("assistants.inboxHandle")}
          aria-label={t("assistants.inboxHandle")}
          aria-describedby={description}
          aria-invalid={isTaken}
          autoCapitalize="none"
          autoComplete="off"
          spellCheck={false}
          disabled={isClaiming}
          onKeyDown={onKey}
          onChange={({ target }) => {
            lookup.wish(target.value);
            setFailed(false);
          }}
        />
        <span>@{settings.web.inboxMailDomain}</span>
        <button
          ref={button}
          type="submit"
          className="button primary"
          disabled={!isFree || isClaiming}
          aria-busy={isClaiming}
        >
          {t("assistants.inboxClaim")}
        </button>
      </div>
      {lookup.isLooking && <output>{t("assistants.inboxLoading")}</output>}
      {problem && (
        <p className="reach-error" role="alert">
          {problem}
          {lookup.hasFailed && (
            <button type="button" className="button text" onClick={lookup.retry}>
              {t("common.retry")}
            </button>
          )}
        </p>
      )}
    </form>
  );
}
