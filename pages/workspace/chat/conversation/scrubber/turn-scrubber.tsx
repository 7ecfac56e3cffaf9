import type { TurnRecord } from "@zundra/protocol/records/turn";
import { memo, useEffect, useRef, useState } from "react";
import type { CSSProperties, PointerEvent, RefObject } from "react";
import { useTranslation } from "../../../store/language.tsx";
import { cardTop, tickAt, ticksPerMark } from "./rail.ts";
import { turnDigest } from "./turn-digest.ts";
import { TurnScrubberCard } from "./turn-scrubber-card.tsx";
import "./turn-scrubber.css";

/** In milliseconds. */
const delays = { show: 400, hide: 120 };

/** With more turns than this the ticks stand closer. */
const dense = 22;

interface TurnScrubberProps {
  /** All turns of the chat. */
  turns: readonly TurnRecord[];
  cwd: string | undefined;
  activeTurnId: string | undefined;
  /** It stays as it is until what is more urgent has been drawn. */
  isHeld?: boolean;
  onSelectTurn: (turnId: string, index: number) => void;
  onBookmarkTurn?: (turnId: string, bookmarked: boolean) => unknown;
}

interface ShownCard {
  turnId: string;
  index: number;
  top: number;
}

/** Each word of an answer makes a new turn, but no other tick. */
const hasSameTicks = (one: readonly TurnRecord[], other: readonly TurnRecord[]) =>
  one.length === other.length &&
  one.every((turn, index) => {
    const now = other[index];
    return (
      turn === now ||
      (turn.id === now?.id && turn.status === now.status && turn.bookmarked === now.bookmarked)
    );
  });

/** A rail with a tick for each turn: tells where one is, and leads elsewhere. */
export const TurnScrubber = memo(
  Scrubber,
  (one, other) =>
    other.isHeld === true ||
    (one.activeTurnId === other.activeTurnId &&
      one.cwd === other.cwd &&
      hasSameTicks(one.turns, other.turns)),
);

function Scrubber({ turns, activeTurnId, onSelectTurn, ...props }: TurnScrubberProps) {
  const { cwd, onBookmarkTurn } = props;
  const { t } = useTranslation();
  const rail = useRef<HTMLDivElement>(null);
  const { card, ...events } = useRailCard(rail, turns, onSelectTurn);
  const turn = card && turns[card.index];
  const perMark = ticksPerMark(turns.length);
  /** Tab stops at one tick; the arrow keys lead to the others. */
  const [stop, setStop] = useState<number>();
  const active = Math.max(
    0,
    turns.findIndex(({ id }) => id === activeTurnId),
  );
  return (
    // oxlint-disable-next-line jsx-a11y/no-noninteractive-element-interactions -- only what is in it is pressed
    <nav
      className="turn-scrubber"
      aria-label={t("turn.scrubber")}
      data-dense={turns.length > dense || undefined}
      data-hovering={card ? true : undefined}
      onPointerEnter={events.stay}
      onPointerLeave={events.leave}
      onBlur={(event) => {
        if (event.currentTarget.contains(event.relatedTarget)) return;
        setStop(undefined);
        events.leave();
      }}
    >
      {/* oxlint-disable-next-line jsx-a11y/click-events-have-key-events, jsx-a11y/no-static-element-interactions -- its buttons are pressed */}
      <div
        ref={rail}
        className="turn-scrubber-rail"
        style={{ "--ticks": turns.length } as CSSProperties}
        onPointerDown={events.begin}
        onPointerMove={(event) => events.point(event.clientY)}
        onPointerUp={events.end}
        onPointerCancel={events.end}
        onClick={(event) => {
          const index = tickIndexOf(event.target);
          const pressed = index === undefined ? undefined : turns[index];
          if (pressed && index !== undefined) onSelectTurn(pressed.id, index);
        }}
        onKeyDown={(event) => {
          const from = tickIndexOf(event.target);
          const to = from === undefined ? undefined : tickForKey(event.key, from, turns.length);
          const tick = to === undefined ? undefined : rail.current?.children[to];
          if (!(tick instanceof HTMLElement)) return;
          event.preventDefault();
          tick.focus({ preventScroll: true });
        }}
        onFocus={({ target }) => {
          setStop(tickIndexOf(target));
          if (!target.matches(":focus-visible")) return;
          const { top, height } = target.getBoundingClientRect();
          events.point(top + height / 2, true);
        }}
      >
        {turns.map(({ status, bookmarked }, index) => (
          <Tick
            // oxlint-disable-next-line react/no-array-index-key -- another chat takes over the ticks of this one
            key={index}
            index={index}
            isMarked={index % perMark === 0}
            isCurrent={index === active}
            isStop={index === Math.min(stop ?? active, turns.length - 1)}
            distance={card && Math.min(Math.abs(card.index - index), near.length)}
            isBookmarked={bookmarked === true}
            hasFailed={status === "failed"}
          />
        ))}
      </div>
      {turn && (
        <TurnScrubberCard
          digest={turnDigest(turn, { index: card.index, cwd, t })}
          total={turns.length}
          top={card.top}
          onJump={() => onSelectTurn(turn.id, card.index)}
          onToggleBookmark={onBookmarkTurn && (() => onBookmarkTurn(turn.id, !turn.bookmarked))}
        />
      )}
    </nav>
  );
}

function tickIndexOf(target: EventTarget): number | undefined {
  const tick = target instanceof Element ? target.closest("[data-turn-index]") : null;
  return tick instanceof HTMLElement ? Number(tick.dataset.turnIndex) : undefined;
}

function tickForKey(key: string, from: number, count: number): number | undefined {
  const targets: Record<string, number> = {
    ArrowUp: from - 1,
    ArrowDown: from + 1,
    Home: 0,
    End: count - 1,
  };
  const target = targets[key];
  return target === undefined ? undefined : Math.min(Math.max(target, 0), count - 1);
}

/** The card that follows the pointer along the rail. */
function useRailCard(
  rail: RefObject<HTMLDivElement | null>,
  turns: readonly TurnRecord[],
  onSelectTurn: TurnScrubberProps["onSelectTurn"],
) {
  const [newest, setCard] = useState<ShownCard>();
  // The rail may have become that of another chat.
  const card = newest && turns[newest.index]?.id === newest.turnId ? newest : undefined;
  const waiting = useRef<{ index: number; timer: ReturnType<typeof setTimeout> }>(undefined);
  const leaving = useRef<ReturnType<typeof setTimeout>>(undefined);
  const isDragged = useRef(false);

  const forget = () => {
    clearTimeout(waiting.current?.timer);
    waiting.current = undefined;
  };
  const stay = () => clearTimeout(leaving.current);
  const leave = () => {
    stay();
    forget();
    leaving.current = setTimeout(() => setCard(undefined), delays.hide);
  };

  useEffect(() => {
    const onKey = ({ key }: KeyboardEvent) => {
      if (key !== "Escape") return;
      clearTimeout(leaving.current);
      clearTimeout(waiting.current?.timer);
      setCard(undefined);
    };
    document.addEventListener("keydown", onKey);
    return () => {
      document.removeEventListener("keydown", onKey);
      clearTimeout(leaving.current);
      clearTimeout(waiting.current?.timer);
    };
  }, []);

  const hasCard = turns.length > 1 || turns[0]?.bookmarked === true;
  const point = (position: number, isAtOnce = false) => {
    if (!hasCard) return;
    stay();
    const span = rail.current?.getBoundingClientRect();
    if (!span) return;
    const index = tickAt(position, span, turns.length);
    const turn = turns[index];
    if (!turn) return;
    const middle = ((index + 0.5) / turns.length) * span.height;
    const shown = { turnId: turn.id, index, top: cardTop(middle, span.height) };
    if (isDragged.current) onSelectTurn(turn.id, index);
    if (isAtOnce || isDragged.current || card) {
      forget();
      setCard(shown);
    } else if (waiting.current?.index !== index) {
      forget();
      waiting.current = { index, timer: setTimeout(() => setCard(shown), delays.show) };
    }
  };
  const begin = (event: PointerEvent<HTMLElement>) => {
    if (event.button !== 0 || !hasCard) return;
    isDragged.current = true;
    event.currentTarget.setPointerCapture(event.pointerId);
    point(event.clientY);
  };
  const end = () => {
    isDragged.current = false;
  };
  return { card, stay, leave, point, begin, end };
}

interface TickProps {
  index: number;
  /** Where ticks are too many to be told apart, only some show. */
  isMarked: boolean;
  isCurrent: boolean;
  isStop: boolean;
  /** From the one whose card shows. */
  distance: number | undefined;
  isBookmarked: boolean;
  hasFailed: boolean;
}

const near = ["peak", "near-1", "near-2"];

const Tick = memo(function Tick(props: TickProps) {
  const { index, isMarked, isCurrent, isStop, distance, isBookmarked, hasFailed } = props;
  const { t } = useTranslation();
  const classes = [
    "turn-scrubber-tick",
    isMarked && "marked",
    distance === undefined ? isCurrent && "current" : near[distance],
    isBookmarked && "bookmarked",
    hasFailed && "failed",
  ];
  return (
    <button
      type="button"
      className={classes.filter(Boolean).join(" ")}
      data-turn-index={index}
      tabIndex={isStop ? 0 : -1}
      aria-label={t("turn.jumpToTurn", { index: index + 1 })}
      aria-current={isCurrent ? "step" : undefined}
    />
  );
});
