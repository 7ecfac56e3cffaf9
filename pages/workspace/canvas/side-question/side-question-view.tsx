import { useState } from "react";
import { agentNameFor, billingSourceLabels } from "@zundra/protocol/agents";
import { sideChatTitle } from "@zundra/protocol/previews";
import { modelDisplayName } from "../../facts/models/models.ts";
import { AgentIcon } from "../../kit/icons/agent-icon.tsx";
import { Icon } from "../../kit/icons/icon.tsx";
import { messagesOf } from "../../store/side-questions/side-messages.ts";
import type { SideMessage, SideQuestion } from "../../store/snapshot.ts";
import { useTranslation } from "../../store/language.tsx";
import { useWorkspace } from "../../store/workspace-context.tsx";
import { Markdown } from "../../content/markdown/markdown.tsx";
import { AnswerAnnouncer } from "../../content/answer-announcer.tsx";
import { SideQuestionBox } from "./side-question-box.tsx";
import { useFollowedEnd } from "./side-question-scroll.ts";
import "./side-question.css";

interface SideQuestionViewProps {
  /** "new-…" while nothing was asked. */
  questionId: string | undefined;
  tabId: string;
}

/** A short exchange beside the chat. */
export function SideQuestionView({ questionId, tabId }: SideQuestionViewProps) {
  const { store, snapshot } = useWorkspace();
  const { t } = useTranslation();
  const { sideQuestions, sideQuestion, selected } = snapshot;
  const asked = questionId ? sideQuestions[questionId] : sideQuestion;
  if (asked) return <Thread asked={asked} />;
  return (
    <section className="side-question" aria-label={t("sideQuestion.new")}>
      <div className="side-question-empty">
        <Icon name="message" />
        <p>{t("sideQuestion.description")}</p>
      </div>
      <SideQuestionBox
        // After a reload the tab is another one.
        id={`new ${selected}`}
        placeholder={t("sideQuestion.askPlaceholder")}
        takesFocus
        send={(text) => void store.sideQuestions.askSideQuestion(text, { draftTabId: tabId })}
      />
    </section>
  );
}

function Thread({ asked }: { asked: SideQuestion }) {
  const { store } = useWorkspace();
  const { t } = useTranslation();
  const { id, question, title, running, error } = asked;
  const given = messagesOf(asked);
  // Before its first word an answer has its place already.
  const isPending = running && given.at(-1)?.role !== "assistant";
  const messages: readonly SideMessage[] = isPending
    ? [...given, { role: "assistant", text: "" }]
    : given;
  const isTold = messages.some((message) => message.error);
  const { place, follow } = useFollowedEnd(asked);
  // Whoever has just asked goes on here.
  const [isNew] = useState(running);
  return (
    <section className="side-question" aria-label={sideChatTitle(question, title)}>
      <div ref={place} className="side-question-thread">
        {messages.map((message, index) =>
          message.role === "user" ? (
            // oxlint-disable-next-line react/no-array-index-key -- messages are only added
            <p key={index} className="side-question-said" dir="auto">
              {message.text}
            </p>
          ) : (
            <Answer
              // oxlint-disable-next-line react/no-array-index-key -- messages are only added
              key={index}
              asked={asked}
              message={message}
              isGrowing={running && index === messages.length - 1}
            />
          ),
        )}
        {error && !running && !isTold && <Failure text={error} />}
      </div>
      <AnswerAnnouncer
        id={`${id} ${messages.length}`}
        text={messages.findLast(({ role }) => role === "assistant")?.text ?? ""}
        isRunning={running}
      />
      <SideQuestionBox
        id={id}
        placeholder={t("sideQuestion.followUp")}
        takesFocus={isNew}
        stop={running ? () => void store.sideQuestions.stopSideQuestion(id) : undefined}
        send={(text) => {
          follow();
          void store.sideQuestions.askSideQuestion(text, { followUp: true, sideQuestionId: id });
        }}
      />
    </section>
  );
}

interface AnswerProps {
  asked: SideQuestion;
  message: SideMessage;
  isGrowing: boolean;
}

function Answer({ asked, message, isGrowing }: AnswerProps) {
  const { snapshot } = useWorkspace();
  const { t } = useTranslation();
  const { agent, chatId, billingSource } = asked;
  const model = asked.model ?? snapshot.chat?.model;
  const { text, thought = "", error } = message;
  const isThinking = isGrowing && !text.trim();
  const payer = billingSource && (billingSourceLabels[billingSource] ?? billingSource);
  return (
    <article className="side-question-answer">
      <header>
        <AgentIcon agent={agent} />
        <strong>{agentNameFor(agent)}</strong>
        {model && (
          <span data-tooltip={payer && `Billing: ${payer}`}>
            {modelDisplayName(snapshot, model, agent)}
          </span>
        )}
      </header>
      {thought.trim() ? (
        <details className="side-question-thought">
          <summary className={isThinking ? "is-thinking" : undefined}>
            {t(isThinking ? "turn.thinking" : "turn.thoughts")}
            <Icon name="chevronDown" className="fold" />
          </summary>
          <Markdown text={thought} chatId={chatId} streaming={isThinking} friendlyTools linksOnly />
        </details>
      ) : (
        isThinking && <output className="is-thinking">{t("turn.thinking")}</output>
      )}
      {text.trim() && <Markdown text={text} chatId={chatId} streaming={isGrowing} />}
      {error && !asked.running && <Failure text={error} />}
    </article>
  );
}

function Failure({ text }: { text: string }) {
  return (
    <p className="side-question-error" role="alert">
      <Icon name="alert" />
      {text}
    </p>
  );
}
