import type { TurnRecord } from "@zundra/protocol/records/turn";
import { useContext, useMemo, useState } from "react";
import type { ReactNode } from "react";
import { DisclosureContext, useDisclosure } from "../../../content/disclosure.ts";
import { SourceRedirectsContext } from "../../../kit/sources/use-resolved-source.ts";
import { SourceTitlesContext } from "../../../kit/sources/web-source.tsx";
import { useTranslation } from "../../../store/language.tsx";
import { MediaResultsContext } from "../../activity/media/turn-media.ts";
import { useChatFacts } from "../chat-facts.ts";
import { TurnItemView } from "../items/turn-item-view.tsx";
import { TurnImages } from "../media/answer-images.tsx";
import { Showcases, unnamedShowcases } from "../media/showcases.tsx";
import { TurnMediaContext } from "../media/turn-media-context.ts";
import { mediaReaderOf, unnamedImages } from "../media/turn-media.ts";
import type { TurnMedia } from "../media/turn-media.ts";
import { answerTexts, isTurnRunning, turnContentOf } from "./turn-items.ts";
import { TurnLog } from "./turn-log.tsx";
import { turnPieces } from "./turn-pieces.ts";

/** What the agent did and said in a turn, and how much of that is shown. */
export type TurnAnswer = ReturnType<typeof useTurnAnswer>;

export function useTurnAnswer(turn: TurnRecord) {
  const { t } = useTranslation();
  const chat = useChatFacts();
  const content = turnContentOf(turn, chat.id);
  const pieces = useMemo(
    () => turnPieces(content, turn.status === "completed"),
    [content, turn.status],
  );

  const [reader] = useState(() => mediaReaderOf(turn));
  const media = reader.read(content.steps, t);
  const answers = answerTexts(content);
  const images = unnamedImages(media, answers);
  const showcases = unnamedShowcases(media.showcases, answers);

  const [isOpen, toggle] = useDisclosure("steps");
  const hasOwn = images.length + showcases.length > 0 || pieces.some(({ kind }) => kind === "own");
  const isFoldable = !isTurnRunning(turn) && (content.hasAnswer || hasOwn);
  const stepCount = isFoldable
    ? pieces.reduce((sum, piece) => sum + (piece.kind === "log" ? piece.count : 0), 0)
    : 0;
  return {
    content,
    pieces,
    media,
    images,
    showcases,
    isFoldable,
    /** Those that can be folded away. */
    stepCount,
    isOpen,
    toggle,
  };
}

export function TurnAnswerView({ answer }: { answer: TurnAnswer }) {
  const { pieces, media, images, showcases, isFoldable, isOpen, toggle } = answer;
  const { key } = useContext(DisclosureContext);
  // What one opens while the agent works stays when the steps fold away.
  const scope = useMemo(() => ({ key, expand: isOpen ? () => {} : toggle }), [key, isOpen, toggle]);
  return (
    <TurnSources media={media}>
      <DisclosureContext value={scope}>
        {pieces.map((piece) =>
          piece.kind === "log" ? (
            <TurnLog
              key={piece.key}
              id={piece.key}
              entries={piece.entries}
              isFoldable={isFoldable}
              isOpen={isOpen}
            />
          ) : (
            <TurnItemView key={piece.key} {...piece.step} />
          ),
        )}
        <Showcases showcases={showcases} />
        {images.length > 0 && (
          <div className="turn-images">
            <TurnImages images={images} />
          </div>
        )}
      </DisclosureContext>
    </TurnSources>
  );
}

interface TurnSourcesProps {
  media: TurnMedia;
  children: ReactNode;
}

/** What the tools of a turn found out also serves its answer. */
const TurnSources = ({ media, children }: TurnSourcesProps) => (
  <TurnMediaContext value={media}>
    <SourceRedirectsContext value={media.redirects}>
      <SourceTitlesContext value={media.titles}>
        <MediaResultsContext value={media.searches}>{children}</MediaResultsContext>
      </SourceTitlesContext>
    </SourceRedirectsContext>
  </TurnMediaContext>
);
