import type { ChatPermission } from "@zundra/protocol/records/choices";
import type { PendingRequest } from "@zundra/protocol/records/requests";
import { isRecord } from "@zundra/protocol/values";
import { firstText } from "../../facts/tools/tool-call.ts";
import { Icon } from "../../kit/icons/icon.tsx";
import { inWrittenOrder } from "../../kit/reading/written-order.ts";
import { useTranslation } from "../../store/language.tsx";
import { useWorkspace } from "../../store/workspace-context.tsx";
import { WholeText } from "./approval/whole-text.tsx";
import { AllowButton, RequestTray } from "./request-tray.tsx";
import { useRequestAnswer } from "./use-request-answer.ts";

const ranks: readonly ChatPermission[] = ["ask", "edit", "full"];

/** A chat wants to write to another one, and to wake it. */
export function PeerConsentCard({ request }: { request: PendingRequest }) {
  const { t } = useTranslation();
  const { store } = useWorkspace();
  const { isBusy, error, accept, run } = useRequestAnswer(request);
  const { params, peer } = request;
  const details = isRecord(params.input) ? params.input : params;
  const title = firstText([details.targetTitle]);
  const targetId = firstText([details.targetChatId]);
  const isForProject = firstText([details.scope]).startsWith("project:");
  const own = store.getSnapshot().chat?.permission ?? "ask";
  // Each message to a chat that may do more is asked for.
  const mayDoMore = peer && ranks.indexOf(peer.permission) > ranks.indexOf(own);
  const forTurn = isForProject ? "peer.projectScope" : "peer.chatScope";
  const reach = mayDoMore ? "request.approvalNote" : forTurn;
  const refuse = () => run(() => store.requests.answerRequest(request.id, { decision: "decline" }));
  return (
    <RequestTray
      title={t("peer.consentTitle")}
      reason={t(peer?.permission === "full" ? "local.peer.fullAccess" : "peer.consentBody")}
      error={error && t("peer.answerFailed")}
      onSubmit={() => accept(() => ({ decision: "accept" }))}
      buttons={
        <>
          <button type="button" className="button" disabled={isBusy} onClick={refuse}>
            {t("peer.decline")}
          </button>
          <AllowButton type="submit" className="button primary" disabled={isBusy}>
            {t("peer.allow")}
          </AllowButton>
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
                  <bdi>{inWrittenOrder(title)}</bdi>
                </button>
                {" · "}
              </>
            )}
            {t(reach)}
          </div>
        </div>
        {peer && (
          <>
            <div className="request-row">
              <span>{t("permission.menuTitle")}</span>
              <b>{t(`permission.${peer.permission}`)}</b>
            </div>
            <div className="request-row">
              <span>{t("composer.label")}</span>
              <q dir="auto">
                <WholeText text={inWrittenOrder(peer.message)} />
              </q>
            </div>
          </>
        )}
      </div>
    </RequestTray>
  );
}
