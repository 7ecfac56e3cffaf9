import type { PersonalBot } from "@zundra/protocol/records/assistants";
import { useCallback, useId, useState } from "react";
import { inboxAddress } from "../../facts/assistant-words.ts";
import { Icon } from "../../kit/icons/icon.tsx";
import { useTranslation } from "../../store/language.tsx";
import { InboxAddressField } from "./inbox-address.tsx";
import { InboxHandleClaim } from "./inbox-claim.tsx";
import "./reach.css";

interface InboxButtonProps {
  bot: PersonalBot;
  /** What leads to the form. */
  trigger?: string;
  onClaimed?: () => void;
}

/** The assistants' address, or the way to one. */
export const InboxHandleButton = ({ bot, ...props }: InboxButtonProps) => (
  // What was typed is about one assistant.
  <InboxOf key={bot.id} bot={bot} {...props} />
);

function InboxOf({ bot, trigger, onClaimed }: InboxButtonProps) {
  const { t } = useTranslation();
  const panelId = useId();
  const titleId = useId();
  const [told, setTold] = useState("");
  const [isOpen, setOpen] = useState(false);
  const [wasOpened, setOpened] = useState(false);
  const takeAddress = useCallback((address: string) => setTold(address), []);
  const address = inboxAddress(bot.inboundEmailAlias ?? "") || told;
  if (address) return <InboxAddressField address={address} />;

  const toggle = () => {
    setOpen(!isOpen);
    setOpened(true);
  };
  return (
    <div className="inbox">
      <button
        type="button"
        className="inbox-claim"
        aria-expanded={isOpen}
        aria-controls={panelId}
        disabled={!bot.id}
        onClick={toggle}
      >
        <Icon name="mail" />
        <span id={titleId}>{trigger ?? t("assistants.inboxClaimTitle")}</span>
        <Icon name="chevronDown" className="fold" />
      </button>
      <div id={panelId} hidden={!isOpen}>
        {wasOpened && (
          <InboxHandleClaim
            botId={bot.id}
            titleId={titleId}
            isExpanded={isOpen}
            onAddress={takeAddress}
            onClaimed={onClaimed}
          />
        )}
      </div>
    </div>
  );
}
