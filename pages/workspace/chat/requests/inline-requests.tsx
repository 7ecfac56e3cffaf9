import { requestQuestions } from "@zundra/protocol/questions";
import { useWorkspace } from "../../store/workspace-context.tsx";
import { ApprovalCard } from "./approval/approval-card.tsx";
import { FormCard } from "./form-card.tsx";
import { PeerConsentCard } from "./peer-consent-card.tsx";
import "./requests.css";

/** Approvals and forms of the open chat, in the tray on which the composer lies. */
export function InlineRequests() {
  const { snapshot } = useWorkspace();
  const { requests, selected } = snapshot;
  return requests
    .filter((request) => request.chatId === selected && !requestQuestions(request)?.length)
    .map((request) => {
      const { id, method, params } = request;
      const isConsent =
        method === "peer/coordination/requestApproval" || params.toolName === "peer_coordination";
      if (isConsent) return <PeerConsentCard key={id} request={request} />;
      const isForm = method === "mcpServer/elicitation/request";
      return isForm ? (
        <FormCard key={id} request={request} />
      ) : (
        <ApprovalCard key={id} request={request} />
      );
    });
}
