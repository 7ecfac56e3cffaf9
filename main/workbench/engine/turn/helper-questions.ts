import { questionAnswerValues } from "@zundra/protocol/questions";
import type { RequestAnswer } from "@zundra/protocol/records/chat-input";
import { isRecord, recordsIn, textOf } from "@zundra/protocol/values";
import type { HookDecision } from "../home/records.ts";
import type { EngineWork } from "./engine-work.ts";
import { isAccepted } from "./forms.ts";
import type { HookedCall } from "./hooked-call.ts";
import { toolItemId } from "./tool-item.ts";

interface AskedQuestion extends Record<string, unknown> {
  id: string;
  header: string;
  question: string;
  multiSelect: boolean;
  options: { id: string; label: string; description?: string }[];
}

const mostQuestions = 16;
const longestAnswer = 20_000;

/**
 * Asks the user what an agent wants to know whose questions the engine brings nowhere: a helper's, or those of an
 * agent that works on after its answer. The answers reach the agent as a message before its next step.
 */
export async function relayQuestions(
  work: EngineWork,
  { event, callId, signal }: HookedCall,
): Promise<HookDecision> {
  const { questions, calls, input, session } = work;
  const asked = isRecord(event.arguments) ? recordsIn(event.arguments.questions) : [];
  if (asked.length > mostQuestions) {
    return { decision: "deny", reason: "Ask at most sixteen questions in one request." };
  }
  const shown = asked.flatMap(readQuestion);
  if (shown.length === 0 || !work.isActive || signal.aborted) return { decision: "deny" };

  const { conversationId } = event;
  const answered = await questions.ask(
    {
      id: `question:${conversationId}:${callId}`,
      method: "item/tool/requestUserInput",
      params: {
        adapter: "zundra-acp",
        questions: shown,
        childThreadId: conversationId,
        itemId: toolItemId(input.turnId, callId),
        cwd: session.cwd,
      },
    },
    {
      parse: (answer) => (isAccepted(answer) ? answersTo(shown, answer) : undefined),
      cancelled: undefined,
      signal,
    },
  );
  if (!Array.isArray(answered) || !work.isActive) {
    calls.decline({ toolCallId: callId });
    return { decision: "deny", reason: "The user did not answer this question." };
  }
  const given = answered as (AskedQuestion & { answers: string[] })[];
  calls.answer(callId, given);
  const texts = given.map(({ question, answers }) => `${question}\nAnswer: ${answers.join("\n")}`);
  work.addReply(
    conversationId,
    `The user answered your questions in Zundra:\n${texts.join("\n\n")}\n` +
      "Continue using these answers; do not ask the same questions again.",
  );
  return {
    decision: "deny",
    reason:
      "Zundra collected the user response. It is supplied before your next model invocation; the duplicate question interface is not needed.",
  };
}

function readQuestion(asked: Record<string, unknown>, index: number): AskedQuestion[] {
  const question = textOf(asked.question) || textOf(asked.text);
  if (!question) return [];
  const options: unknown[] = Array.isArray(asked.options) ? asked.options : [];
  return [
    {
      id: `q${index}`,
      header: textOf(asked.header) || `Question ${index + 1}`,
      question,
      multiSelect: asked.is_multi_select === true || asked.multiSelect === true,
      options: options.flatMap((option, place) => {
        const fields = isRecord(option) ? option : { label: option };
        const label = textOf(fields.label) || textOf(fields.text);
        const { description } = fields;
        const more = typeof description === "string" && { description };
        return label ? [{ id: `o${place}`, label, ...more }] : [];
      }),
    },
  ];
}

/** Fails with a sentence for the user, who can then answer again. */
function answersTo(questions: readonly AskedQuestion[], answer: RequestAnswer) {
  return questions.map((question) => {
    const answers = answersOf(question, answer).filter((text) => text.trim());
    if (answers.length === 0 || answers.join("\n").length > longestAnswer) {
      throw new Error("Answer each question before continuing.");
    }
    return { ...question, answers };
  });
}

function answersOf({ id, options, multiSelect }: AskedQuestion, answer: RequestAnswer): string[] {
  const given = answer.questionAnswers?.[id];
  if (given && "text" in given && given.text.trim()) return [given.text];
  if (!given || !("selectedOptionIds" in given)) {
    return questionAnswerValues({ id }, { ...answer });
  }
  const chosen = given.selectedOptionIds;
  const isRightNumber = multiSelect ? chosen.length > 0 : chosen.length === 1;
  if (!isRightNumber || new Set(chosen).size < chosen.length) {
    throw new Error("Choose the requested number of answers.");
  }
  return chosen.map((optionId) => {
    const option = options.find((candidate) => candidate.id === optionId);
    if (!option) throw new Error("A selected answer is no longer available.");
    return option.label;
  });
}
