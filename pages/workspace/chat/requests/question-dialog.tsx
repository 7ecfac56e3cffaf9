import { agentNameFor } from "@zundra/protocol/agents";
import { requestQuestions } from "@zundra/protocol/questions";
import type { RequestQuestion } from "@zundra/protocol/questions";
import type { PendingRequest } from "@zundra/protocol/records/requests";
import { useId, useLayoutEffect, useMemo, useRef, useState } from "react";
import type { FormEvent, KeyboardEvent } from "react";
import { shownHeader } from "../activity/questions/question-entries.ts";
import { parseOptionLabel } from "../activity/questions/option-label.ts";
import { buildRequestAnswer, stepOutcome } from "./request-answers.ts";
import { Dialog } from "../../kit/dialog.tsx";
import { AgentIcon } from "../../kit/icons/agent-icon.tsx";
import { isRightToLeft } from "../../kit/direction.ts";
import { IconButton } from "../../kit/icon-button.tsx";
import { Badge } from "../../kit/page-pieces.tsx";
import { ReadingText } from "../../kit/reading/reading-text.tsx";
import { useTranslation } from "../../store/language.tsx";
import { useUnsent } from "../../store/use-unsent.ts";
import { useWorkspaceValue } from "../../store/workspace-context.tsx";
import { layOverComposer } from "./chat-place.ts";
import { QuestionOptions } from "./question-options.tsx";
import { useRequestAnswer } from "./use-request-answer.ts";

export type Selection = string | readonly string[];

/** The option that the agent would take itself, so that one needs only to agree. */
function firstSelection({ options, multiSelect }: RequestQuestion): Selection {
  if (multiSelect) return [];
  const option = options.find((entry) => parseOptionLabel(entry).recommended) ?? options[0];
  return option?.value ?? "";
}

const isTextField = (target: EventTarget) =>
  target instanceof HTMLInputElement && !["radio", "checkbox"].includes(target.type);

/** Questions of an agent, one at a time. Only an answer or a refusal ends them. */
export function QuestionDialog({ request }: { request: PendingRequest }) {
  const { t } = useTranslation();
  const questions = useMemo(() => requestQuestions(request) ?? [], [request]);
  const { isBusy, error, setError, accept, decline } = useRequestAnswer(request);
  const [texts, setTexts, forget] = useUnsent<Readonly<Record<string, string>>>(
    `answers ${request.id}`,
    () => ({}),
    { isSecret: questions.some(({ isSecret }) => isSecret) },
  );
  const [selections, setSelections] = useState<Readonly<Record<string, Selection>>>(() =>
    Object.fromEntries(questions.map((question) => [question.id, firstSelection(question)])),
  );
  const [step, setStep] = useState(0);
  const titleId = useId();
  const heading = useRef<HTMLHeadingElement>(null);
  const options = useRef<HTMLDivElement>(null);
  const shownStep = useRef(step);
  // Each question is read before a key can answer it.
  useLayoutEffect(() => {
    if (step === shownStep.current) return;
    shownStep.current = step;
    heading.current?.focus({ preventScroll: true });
  }, [step]);
  const last = questions.length - 1;
  const question = questions[Math.min(step, last)];
  if (!question) return null;

  const isAnswered = ({ id }: RequestQuestion) =>
    Boolean(texts[id]?.trim()) || (selections[id]?.length ?? 0) > 0;
  const go = (next: number) => {
    setError("");
    setStep(Math.min(Math.max(next, 0), last));
  };
  const choose = (value: string) => {
    setError("");
    setTexts({ ...texts, [question.id]: "" });
    setSelections((before) => ({
      ...before,
      [question.id]: question.multiSelect ? toggled(before[question.id], value) : value,
    }));
  };
  const submit = (event: FormEvent) => {
    event.preventDefault();
    const outcome = stepOutcome(questions, step, isAnswered);
    setStep(outcome.step);
    if (outcome.kind === "submit") {
      forget();
      accept(() => buildRequestAnswer(request, texts, selections, {}));
    } else if (outcome.kind === "missing") {
      const hasOptions = (questions[outcome.step]?.options.length ?? 0) > 0;
      setError(t(hasOptions ? "request.choose" : "request.otherAnswer"));
    } else setError("");
  };
  const onKeyDown = (event: KeyboardEvent) => {
    const { key, target, nativeEvent } = event;
    if (key === "Enter" && nativeEvent.isComposing) event.preventDefault();
    if (isBusy || event.metaKey || event.ctrlKey || event.altKey || isTextField(target)) return;
    const inputs = [...(options.current?.querySelectorAll("input") ?? [])];
    const number = /^[1-9]$/.test(key) ? Number(key) - 1 : -1;
    const option = question.options[number];
    if (option && !event.shiftKey) {
      choose(option.value);
      // From there Enter goes on.
      inputs[number]?.focus();
    } else if (last > 0 && (key === "ArrowLeft" || key === "ArrowRight")) {
      const isOnwards = (key === "ArrowRight") !== isRightToLeft(event.currentTarget);
      go(isOnwards ? step + 1 : step - 1);
    } else {
      // Whoever writes has an answer of their own.
      if (key.length === 1 && key !== " ") inputs.at(-1)?.focus();
      return;
    }
    event.preventDefault();
  };

  const isQuestion = request.method === "item/tool/requestUserInput";
  return (
    <Dialog
      className="question-dialog"
      overlayClassName="question-overlay"
      labelledBy={titleId}
      isUnasked
      onClose={stay}
    >
      {/* oxlint-disable-next-line jsx-a11y/no-noninteractive-element-interactions -- keys for all of it */}
      <form ref={layOverComposer} noValidate onSubmit={submit} onKeyDown={onKeyDown}>
        <QuestionHeader request={request} question={question}>
          {last > 0 && (
            <span className="question-steps">
              <IconButton
                icon="chevronLeft"
                label={t("canvas.previous")}
                disabled={isBusy || step === 0}
                onClick={() => go(step - 1)}
              />
              <span>{`${step + 1} / ${questions.length}`}</span>
              <IconButton
                icon="chevronRight"
                label={t("canvas.next")}
                disabled={isBusy || step === last}
                onClick={() => go(step + 1)}
              />
            </span>
          )}
        </QuestionHeader>
        {/* The first focus goes here, where no key that was meant for something else answers. */}
        <h2 ref={heading} id={titleId} tabIndex={-1} data-autofocus>
          <ReadingText text={question.question || question.header || ""} dir="auto" />
        </h2>
        <QuestionOptions
          ref={options}
          key={question.id}
          question={question}
          titleId={titleId}
          text={texts[question.id] ?? ""}
          selection={selections[question.id] ?? ""}
          disabled={isBusy}
          onChoose={choose}
          onType={(text) => {
            setError("");
            setTexts({ ...texts, [question.id]: text });
          }}
        />
        {error && (
          <p className="request-error" role="alert">
            {error}
          </p>
        )}
        <footer>
          <button type="button" className="button" disabled={isBusy} onClick={decline}>
            {t(isQuestion ? "request.stop" : "request.skip")}
          </button>
          {step > 0 && (
            <button type="button" className="button" disabled={isBusy} onClick={() => go(step - 1)}>
              {t("request.back")}
            </button>
          )}
          <button type="submit" className="button primary" disabled={isBusy}>
            {t(step < last ? "request.next" : "request.send")}
          </button>
        </footer>
      </form>
    </Dialog>
  );
}

/** Only an answer ends a question. */
const stay = () => {};

function toggled(selection: Selection = [], value: string): string[] {
  const chosen = [selection].flat().filter(Boolean);
  return chosen.includes(value) ? chosen.filter((other) => other !== value) : [...chosen, value];
}

interface QuestionHeaderProps {
  request: PendingRequest;
  question: RequestQuestion;
  children: React.ReactNode;
}

function QuestionHeader({ request, question, children }: QuestionHeaderProps) {
  const { t } = useTranslation();
  const chatAgent = useWorkspaceValue(({ chat }) => chat?.agent);
  const agent = request.agent ?? chatAgent ?? "zundra";
  const kicker = shownHeader(question.header, question.question);
  return (
    <header className="question-header">
      <AgentIcon agent={agent} />
      <span>
        <span className="agent-name">{agentNameFor(agent)}</span>
        {kicker && (
          <>
            {" · "}
            <bdi>{kicker}</bdi>
          </>
        )}
      </span>
      {question.multiSelect && <Badge tone="accent">{t("request.multiSelect")}</Badge>}
      {children}
    </header>
  );
}
