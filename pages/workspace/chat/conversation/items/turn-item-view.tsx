import { memo } from "react";
import { useAssistantThread } from "../../../kit/assistants/thread-context.ts";
import { useChatFacts } from "../chat-facts.ts";
import type { ShownItem } from "../turn/turn-items.ts";
import { AgentMessage } from "./agent-message.tsx";
import { CommandItem } from "./command-item.tsx";
import { FileChangeItem } from "./file-change-item.tsx";
import { HelperItem } from "./helper-item.tsx";
import { ImageItem } from "./image-item.tsx";
import { InternalOutputItem } from "./internal-output-item.tsx";
import { BackgroundTask, Compaction, OtherItem, ReviewMark } from "./marks.tsx";
import { PeerMessage, PreparedAction, Receipt } from "./peer-items.tsx";
import { PlanItem } from "./plan-item.tsx";
import { isHelper, isQuestion } from "../turn/turn-pieces.ts";
import { QuestionItem } from "./question-item.tsx";
import { Thoughts } from "./thoughts.tsx";
import { ToolCalls } from "./tool-calls.tsx";
import { TurnErrorBanner } from "./turn-error-banner.tsx";
import type { ItemProps } from "./item-props.ts";

/** One thing that an agent did or said. */
export const TurnItemView = memo(function TurnItemView(props: ItemProps) {
  const { item } = props;
  if (item.internalToolOutput) return <InternalOutputItem item={item} />;
  switch (item.type) {
    case "agentMessage":
      return <AgentMessage {...props} />;
    case "reasoning":
      return <Thoughts {...props} />;
    case "commandExecution":
      return <CommandItem item={item} />;
    case "fileChange":
      return <FileChangeItem item={item} />;
    case "mcpToolCall":
    case "dynamicToolCall":
    case "webSearch":
      return isQuestion(item) ? <QuestionItem {...props} /> : <ToolCalls item={item} />;
    case "plan":
      return <PlanItem item={item} />;
    case "collaborationAgent":
      return isHelper(item) ? (
        <HelperItem item={item}>{innerLog(item.items)}</HelperItem>
      ) : (
        <CommandItem item={item} />
      );
    case "agentError":
      return <TurnErrorBanner detail={item.error} />;
    case "peerMessage":
      return <PeerMessage item={item} />;
    case "peerConsent":
    case "approvalReceipt":
      return <Receipt item={item} />;
    case "generatedImage":
    case "imageGeneration":
    case "imageView":
    case "localImage":
      return <ImageItem item={item} />;
    case "assistantAction":
      return <AssistantAction item={item} />;
    case "contextCompaction":
      return <Compaction item={item} />;
    case "backgroundTask":
      return <BackgroundTask item={item} />;
    case "enteredReviewMode":
    case "exitedReviewMode":
      return <ReviewMark item={item} />;
    default:
      return <OtherItem item={item} />;
  }
});

/** Something that an assistant has prepared. Only its own conversation asks the user for a decision. */
function AssistantAction({ item }: { item: ShownItem }) {
  const thread = useAssistantThread();
  const { isReadOnly } = useChatFacts();
  if (isReadOnly) return <PreparedAction />;
  const { botId, actionId } = item;
  const isKnown = typeof botId === "string" && /^bot_[a-f0-9]{32}$/.test(botId);
  if (!thread || !isKnown || typeof actionId !== "string") return null;
  if (!/^[\w-]{1,192}$/.test(actionId)) return null;
  return <thread.AssistantActionCard botId={botId} actionId={actionId} />;
}

const innerLog = (steps: readonly ShownItem[] = []) =>
  steps.map((step, index) => (
    <TurnItemView key={step.id} item={step} hasLaterStep={index < steps.length - 1} inLog />
  ));
