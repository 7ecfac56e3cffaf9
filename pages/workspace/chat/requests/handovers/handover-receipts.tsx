import { parseAddress } from "@zundra/protocol/addresses";
import type { HandoverDecision } from "@zundra/protocol/records/browser";
import { Icon } from "../../../kit/icons/icon.tsx";
import { useTranslation } from "../../../store/language.tsx";
import { useWorkspace } from "../../../store/workspace-context.tsx";
import "./handovers.css";

interface Answered {
  chatId: string;
  turnId: string;
  reason: string;
  resolved?: HandoverDecision | undefined;
}

/** What came of the steps that the newest turn has left to the user. */
export function HandoverReceipts() {
  const { t } = useTranslation();
  const { snapshot } = useWorkspace();
  const { browserHandovers, computerHandovers, selected, chat } = snapshot;
  const turnId = chat?.turns.at(-1)?.id;
  const isAnswered = ({ resolved, reason, ...card }: Answered) => {
    // Who has taken a page, and keeps it, has cancelled nothing.
    const isKept = reason === "user_takeover" && resolved === "cancel";
    return resolved && !isKept && card.chatId === selected && card.turnId === turnId;
  };
  return (
    <>
      {browserHandovers.filter(isAnswered).map(({ id, url, resolved }) => (
        <Receipt key={id} decision={resolved}>
          {resolved === "continue"
            ? t("browser.resumed", { host: parseAddress(url)?.hostname ?? "" })
            : t("browser.canceled")}
        </Receipt>
      ))}
      {computerHandovers.filter(isAnswered).map(({ id, appName, resolved }) => (
        <Receipt key={id} decision={resolved}>
          {t(resolved === "continue" ? "computer.resumed" : "computer.canceled", {
            app: appName || t("devices.computer"),
          })}
        </Receipt>
      ))}
    </>
  );
}

const Receipt = ({
  decision,
  children,
}: {
  decision: HandoverDecision | undefined;
  children: string;
}) => (
  <p className="handover-receipt">
    <Icon name={decision === "continue" ? "shieldCheck" : "shieldAlert"} />
    {children}
  </p>
);
