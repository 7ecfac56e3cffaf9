import { requestQuestions } from "@zundra/protocol/questions";
import { RenderBoundary } from "../../kit/render-boundary.tsx";
import { useWorkspace } from "../../store/workspace-context.tsx";
import { QuestionDialog } from "./question-dialog.tsx";
import "./requests.css";

/** The question that the open chat asks, in the composer's place. */
export function RequestDialogHost() {
  const { snapshot } = useWorkspace();
  const { requests, selected, notificationRequestId } = snapshot;
  const asking = requests.filter(
    (request) => request.chatId === selected && requestQuestions(request)?.length,
  );
  const request = asking.find(({ id }) => id === notificationRequestId) ?? asking[0];
  return (
    request && (
      <RenderBoundary key={request.id} resetKey={request}>
        <QuestionDialog request={request} />
      </RenderBoundary>
    )
  );
}
