import { useEffect, useLayoutEffect, useRef } from "react";
import type { CSSProperties, ReactNode, RefObject } from "react";
import { useWorkspace } from "../../store/workspace-context.tsx";
import { embedScopeOf } from "./embed-scope.ts";
import { embedMediaKey } from "./parked-players.ts";
import type { LivePlayer, PlayerEvents, PlayerFrame } from "./parked-players.ts";

interface OfficialEmbedFrameProps extends PlayerFrame, PlayerEvents {
  chatId: string;
  /** The address that names the film, wherever it is played from. */
  source: string;
  seek: { seconds: number; count: number } | undefined;
  frameRef: RefObject<HTMLIFrameElement | null>;
  className: string;
  style?: CSSProperties | undefined;
  /** Lies over the player. */
  overlay: ReactNode;
}

/** A player that goes on where it was when its answer is drawn anew. */
export function OfficialEmbedFrame(props: OfficialEmbedFrameProps) {
  const { chatId, source, seek, frameRef, className, style, overlay } = props;
  const { players } = embedScopeOf(useWorkspace().store);
  const host = useRef<HTMLSpanElement>(null);
  const player = useRef<LivePlayer>(null);
  const newest = useRef(props);
  useLayoutEffect(() => {
    newest.current = props;
    player.current?.load(props);
  });

  useLayoutEffect(() => {
    const place = host.current;
    if (!place) return undefined;
    const key = embedMediaKey(place, chatId, source);
    const live = players.take(key, newest.current.reloads);
    player.current = live;
    frameRef.current = live.frame;
    live.attach(place, {
      onLoad: () => newest.current.onLoad(),
      onError: () => newest.current.onError(),
    });
    live.load(newest.current);
    return () => {
      player.current = null;
      frameRef.current = null;
      players.release(live);
    };
  }, [players, chatId, source, frameRef]);

  useEffect(() => {
    if (seek) player.current?.control.seek(seek.seconds);
  }, [seek]);

  return (
    <span className={className} style={style}>
      <span ref={host} className="official-embed-frame-host" />
      {overlay}
    </span>
  );
}
