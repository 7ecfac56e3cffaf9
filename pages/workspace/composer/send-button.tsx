import { Icon } from "../kit/icons/icon.tsx";
import type { IconName } from "../kit/icons/icon.tsx";
import { useTranslation } from "../store/language.tsx";
import type { SendAction } from "./composer-state.ts";
import { useComposerState } from "./use-composer-state.ts";
import { useSend } from "./use-send.ts";

const looks: Readonly<Record<SendAction, readonly [icon: IconName, label: string]>> = {
  send: ["arrowUp", "composer.send"],
  queue: ["queueMessages", "composer.queue"],
  stop: ["stop", "composer.stop"],
  schedule: ["arrowUp", "schedule.add"],
};

/** Sends, queues or stops, whichever makes sense now. */
export function SendButton() {
  const { t } = useTranslation();
  const { action, isEmpty, canSend } = useComposerState();
  const send = useSend();
  const [icon, label] = looks[action];
  const state = action === "stop" ? " is-stop" : isEmpty ? " is-empty" : "";
  return (
    <button
      type="button"
      id="sendBtn"
      className={`send-button${state}`}
      aria-label={t(label)}
      data-tooltip={t(label)}
      disabled={!canSend}
      onClick={send}
    >
      <Icon name={icon} />
    </button>
  );
}
