import { Icon } from "../../kit/icons/icon.tsx";
import type { IconName } from "../../kit/icons/icon.tsx";
import { focusPrompt } from "../../store/composer/focus-prompt.ts";
import { useTranslation } from "../../store/language.tsx";
import { isDeviceAway } from "../../store/sending/waking.ts";
import { useWorkspace, useWorkspaceValue } from "../../store/workspace-context.tsx";
import type { SendAction } from "./composer-state.ts";
import { useComposerState } from "./use-composer-state.ts";
import { useSend } from "./use-send.ts";

const looks: Readonly<Record<SendAction, readonly [icon: IconName, label: string]>> = {
  send: ["arrowUp", "composer.send"],
  queue: ["queueMessages", "composer.queue"],
  stop: ["stop", "composer.stop"],
  schedule: ["arrowUp", "schedule.add"],
};

/** The device that is to work on it is away. */
const waitingLook = ["queueMessages", "shell.queueForWake"] as const;

const stopKeys = "Control+.";

/** Stops the turn while the other button has something to send. */
function StopButton() {
  const { store } = useWorkspace();
  const { t } = useTranslation();
  const label = t("composer.stop");
  return (
    <button
      type="button"
      className="send-button is-stop"
      aria-label={label}
      aria-keyshortcuts={stopKeys}
      data-tooltip={label}
      onClick={() => void store.turns.stopCurrent().catch(store.notices.notifyError)}
    >
      <Icon name="stop" />
    </button>
  );
}

/** Sends, queues or stops, whichever makes sense now. */
export function SendButton() {
  const { t } = useTranslation();
  const { action, isBusy, isEmpty, isPreparing, canSend } = useComposerState();
  const send = useSend();
  const { store } = useWorkspace();
  const isAway = useWorkspaceValue(isDeviceAway);
  const waits = action === "send" && isAway && store.api?.chats?.queueForWake !== undefined;
  const [icon, usualLabel] = waits ? waitingLook : looks[action];
  const label = isPreparing ? "schedule.preparing" : usualLabel;
  const state = action === "stop" ? " is-stop" : isEmpty ? " is-empty" : "";
  return (
    <>
      {isBusy && action !== "stop" && <StopButton />}
      <button
        type="button"
        id="sendBtn"
        className={`send-button${state}`}
        aria-label={t(label)}
        data-tooltip={t(label)}
        disabled={!canSend}
        aria-keyshortcuts={action === "stop" ? stopKeys : undefined}
        onClick={() => {
          send();
          // It may stop the turn now, or do nothing; whoever sends goes on writing.
          focusPrompt();
        }}
      >
        {isPreparing ? <span className="spinner" /> : <Icon name={icon} />}
      </button>
    </>
  );
}
