import { useRef, useState } from "react";
import type { IconName } from "../../../kit/icons/icon.tsx";
import { Icon } from "../../../kit/icons/icon.tsx";
import { RequestTray } from "../request-tray.tsx";

/** Something that the user can do about a step that waits for them. */
export interface HandoverAction {
  label: string;
  icon?: IconName;
  /** The one that goes on. */
  isMain?: boolean;
  /** Gives what is still missing, as a sentence. */
  act: () => Promise<string | undefined>;
}

interface HandoverTrayProps {
  icon: IconName;
  title: string;
  text: string;
  /** In the order of the buttons. */
  actions: readonly HandoverAction[];
  /** Said when one of them fails. */
  failure: string;
}

/** A step that an agent has left to the user, in a page or in another program. */
export function HandoverTray({ icon, title, text, actions, failure }: HandoverTrayProps) {
  const [isBusy, setBusy] = useState(false);
  const [error, setError] = useState("");
  const isUnderWay = useRef(false);
  const run = async ({ act }: HandoverAction) => {
    if (isUnderWay.current) return;
    isUnderWay.current = true;
    setBusy(true);
    setError("");
    setError((await act().catch(() => failure)) ?? "");
    setBusy(false);
    isUnderWay.current = false;
  };
  return (
    <RequestTray
      icon={icon}
      title={title}
      reason={text}
      error={error}
      buttons={actions.map((action) => (
        <button
          key={action.label}
          type="button"
          className={action.isMain ? "button primary" : "button"}
          disabled={isBusy}
          onClick={() => void run(action)}
        >
          {action.icon && <Icon name={action.icon} />}
          {action.label}
        </button>
      ))}
    />
  );
}
