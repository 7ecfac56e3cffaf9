import type { TurnRecord } from "@zundra/protocol/records/turn";
import { useCallback, useEffect, useLayoutEffect, useRef, useState } from "react";
import type { RefObject } from "react";
import { isReadOnlyShare } from "../../../store/share-runtime.ts";
import type { TurnTarget } from "../../../store/snapshot.ts";
import { useWorkspace } from "../../../store/workspace-context.tsx";
import { ScrollFollower } from "./scroll-follower.ts";
import { activeTurnAt, destinationIn, turnElement } from "./turn-places.ts";

/** So many turns come in at a time. */
const step = 35;

/** Over more screens than this nobody follows a movement, and what lies between would have to be drawn. */
const farthest = 3;

export interface ConversationScroll {
  content: RefObject<HTMLDivElement | null>;
  /** The turn that is being read; the newest one where none is named. */
  activeTurn: string | undefined;
  /** Something may have got another height. */
  followBottom: () => void;
  setFollowing: (isFollowing: boolean) => void;
  /** More turns are about to come in above. */
  holdPlace: () => void;
  loadEarlier: () => void;
  selectTurn: (turnId: string, index: number) => void;
}

/** Where the conversation is scrolled to, and what moves it. */
export function useConversationScroll(
  box: RefObject<HTMLElement | null>,
  chatId: string | undefined,
  turns: readonly TurnRecord[],
  /** How many of them stand in the page. */
  drawn: number,
): ConversationScroll {
  const { store, snapshot } = useWorkspace();
  const { followBottomRequest, turnTarget } = snapshot;
  const content = useRef<HTMLDivElement>(null);
  const follower = useRef<ScrollFollower>(undefined);
  const lastTurn = useRef<string>(undefined);
  const seen = useRef<{ chatId?: string | undefined; version?: number }>({});
  /** A turn to go to as soon as it is drawn. */
  const awaited = useRef<string>(undefined);
  const [activeTurn, setActiveTurn] = useState<string>();

  const findActive = useCallback(() => {
    if (box.current) setActiveTurn(activeTurnAt(box.current, lastTurn.current));
  }, [box]);

  // Before the first effect that uses it.
  useLayoutEffect(() => {
    if (!box.current || !content.current) return undefined;
    const own = new ScrollFollower(box.current, content.current, findActive);
    follower.current = own;
    return () => own.stop();
  }, [box, findActive]);

  const goTo = useCallback(
    (turnId: string, target?: TurnTarget): boolean => {
      const turn = box.current && turnElement(box.current, turnId);
      if (!box.current || !turn) return false;
      const destination = target ? destinationIn(turn, target) : turn;
      const top =
        box.current.scrollTop +
        destination.getBoundingClientRect().top -
        box.current.getBoundingClientRect().top;
      const isNear = Math.abs(top - box.current.scrollTop) < farthest * box.current.clientHeight;
      if (target?.isCentred && follower.current) {
        moveToMiddle(box.current, destination, follower.current);
      } else if (!target && isNear) box.current.scrollTo({ top, behavior: scrollBehaviour() });
      else if (!target) follower.current?.moveTo(top);
      else follower.current?.moveTo(top - (target.kind || target.focus ? 16 : 0));
      if (target?.focus) focusQuietly(destination);
      setActiveTurn(turnId === lastTurn.current ? undefined : turnId);
      return true;
    },
    [box],
  );

  const lastTurnId = turns.at(-1)?.id;
  useLayoutEffect(() => {
    lastTurn.current = lastTurnId;
  }, [lastTurnId]);

  useLayoutEffect(() => {
    const own = follower.current;
    if (!own) return;
    if (seen.current.chatId !== chatId) {
      seen.current.chatId = chatId;
      awaited.current = undefined;
      own.restart(!isReadOnlyShare(store));
    }
    const version = followBottomRequest?.version;
    if (followBottomRequest?.chatId === chatId && version !== seen.current.version) {
      seen.current.version = version;
      awaited.current = undefined;
      own.isFollowing = true;
    }
    if (awaited.current !== undefined) {
      if (goTo(awaited.current)) awaited.current = undefined;
    } else if (!own.restorePlace()) own.pin();
    findActive();
    // What an answer grows is heard from its size, or each word would have the page measured twice.
    // oxlint-disable-next-line react/exhaustive-effect-dependencies -- more turns are drawn
  }, [store, chatId, turns.length, followBottomRequest, drawn, goTo, findActive]);

  useEffect(() => {
    if (!turnTarget || turnTarget.chatId !== chatId || !follower.current) return;
    follower.current.isFollowing = false;
    if (goTo(turnTarget.turnId, turnTarget)) store.chats.clearTurnTarget();
    // oxlint-disable-next-line react/exhaustive-effect-dependencies -- it may be drawn only now
  }, [turnTarget, chatId, drawn, turns, goTo, store]);

  const followBottom = useCallback(() => follower.current?.request(), []);
  const setFollowing = useCallback((isFollowing: boolean) => {
    if (follower.current) follower.current.isFollowing = isFollowing;
  }, []);
  const holdPlace = useCallback(() => {
    const isHeld = follower.current?.isFollowing === false && awaited.current === undefined;
    if (isHeld) follower.current?.holdPlace();
  }, []);
  const loadEarlier = useCallback(() => {
    setFollowing(false);
    store.ui.setUi({ visibleTurns: store.getSnapshot().visibleTurns + step });
  }, [store, setFollowing]);
  const selectTurn = useCallback(
    (turnId: string, index: number) => {
      const { chat, visibleTurns } = store.getSnapshot();
      const count = chat?.turns.length ?? 0;
      setFollowing(index === count - 1);
      if (goTo(turnId)) return;
      awaited.current = turnId;
      if (count - index > visibleTurns) {
        store.ui.setUi({ visibleTurns: Math.max(count - index, visibleTurns + step) });
      }
    },
    [store, goTo, setFollowing],
  );
  return { content, activeTurn, followBottom, setFollowing, holdPlace, loadEarlier, selectTurn };
}

/** In frames. */
const longestSettling = 5;

/** What comes into view gets its real height only then, and moves the rest: so it looks again. */
function moveToMiddle(
  box: HTMLElement,
  element: HTMLElement,
  follower: ScrollFollower,
  left = longestSettling,
): void {
  const { top, height } = element.getBoundingClientRect();
  const room = Math.max(0, (box.clientHeight - height) / 2);
  const distance = top - box.getBoundingClientRect().top - room;
  if (left === 0 || Math.abs(distance) <= 1) {
    // Whoever has come to the end that way reads on there.
    follower.isFollowing = follower.distance <= 1;
    return;
  }
  follower.moveTo(box.scrollTop + distance);
  requestAnimationFrame(() => moveToMiddle(box, element, follower, left - 1));
}

const scrollBehaviour = (): ScrollBehavior =>
  matchMedia("(prefers-reduced-motion: reduce)").matches ? "instant" : "smooth";

/** For those who hear the page; there is nothing to press, and so no ring around it. */
function focusQuietly(element: HTMLElement): void {
  element.dataset.turnDestination = "";
  element.tabIndex = -1;
  element.focus({ preventScroll: true, focusVisible: false });
}
