import type { PendingRequest } from "@zundra/protocol/records/requests";
import { isRecord } from "@zundra/protocol/values";
import { firstText } from "../../facts/tools/tool-call.ts";
import { Icon } from "../../kit/icons/icon.tsx";
import { useTranslation } from "../../store/language.tsx";
import { useWorkspace } from "../../store/workspace-context.tsx";
import { RequestTray } from "./request-tray.tsx";
import { useRequestAnswer } from "./use-request-answer.ts";

/** A chat wants to write to another one, and to wake it. */
export function PeerConsentCard({ request }: { request: PendingRequest }) {
  const { t } = useTranslation();
  const { store } = useWorkspace();
  const { isBusy, error, accept, run } = useRequestAnswer(request);
  const { params } = request;
  const details = isRecord(params.input) ? params.input : params;
  const title = firstText([details.targetTitle]);
  const targetId = firstText([details.targetChatId]);
  const isForProject = firstText([details.scope]).startsWith("project:");
  const refuse = () => run(() => store.requests.answerRequest(request.id, { decision: "decline" }));
  return (
    <RequestTray
      title={t("peer.consentTitle")}
      reason={t("peer.consentBody")}
      error={error && t("peer.answerFailed")}
      onSubmit={() => accept(() => ({ decision: "accept" }))}
      buttons={
        <>
          <button type="button" className="button" disabled={isBusy} onClick={refuse}>
            {t("peer.decline")}
          </button>
          <button type="submit" className="button primary" disabled={isBusy}>
            {t("peer.allow")}
          </button>
        </>
      }
    >
      <div className="request-summary">
        <div className="request-row is-wide">
          <Icon name="message" />
          <div>
            {title && (
              <>
                <button
                  type="button"
                  className="chat-link"
                  onClick={() => void store.chats.selectChat(targetId)}
                >
                  <bdi>{title}</bdi>
                </button>
                {" · "}
              </>
            )}
            {t(isForProject ? "peer.projectScope" : "peer.chatScope")}
          </div>
        </div>
      </div>
    </RequestTray>
  );
}
