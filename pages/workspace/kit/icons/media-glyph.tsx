import type { ReactNode } from "react";
import type { SpriteIconName } from "../../facts/icons/icon-drawings.ts";
import { IconFrame, SpriteDrawing } from "./icon.tsx";

const solid = { fill: "currentColor", stroke: "none" } as const;

const drawings: Readonly<Record<string, ReactNode>> = {
  spotify: (
    <>
      <mask id="zundra-spotify-mask">
        <rect width="24" height="24" fill="white" stroke="none" />
        <g stroke="black">
          <path d="M6.8 9.3c3.6-1 7.6-.7 10.7 1" strokeWidth="1.9" />
          <path d="M7.3 12.6c3-.8 6.2-.5 8.9.9" strokeWidth="1.6" />
          <path d="M7.8 15.6c2.4-.6 4.9-.4 7 .7" strokeWidth="1.4" />
        </g>
      </mask>
      <circle cx="12" cy="12" r="10" mask="url(#zundra-spotify-mask)" {...solid} />
    </>
  ),
  youtube: (
    <path
      fillRule="evenodd"
      d="M6 5h12a4 4 0 0 1 4 4v6a4 4 0 0 1-4 4H6a4 4 0 0 1-4-4V9a4 4 0 0 1 4-4Zm4 4v6l5.2-3Z"
      {...solid}
    />
  ),
  play: (
    <path
      d="M8 5.5v13a1 1 0 0 0 1.5.9l10.5-6.5a1 1 0 0 0 0-1.8L9.5 4.6A1 1 0 0 0 8 5.5Z"
      {...solid}
    />
  ),
  pause: (
    <>
      <rect x="6" y="5" width="4" height="14" rx="1.5" {...solid} />
      <rect x="14" y="5" width="4" height="14" rx="1.5" {...solid} />
    </>
  ),
};

const icons: Readonly<Record<string, SpriteIconName>> = {
  fullscreen: "expandPanel",
  rewind: "rewind",
  forward: "forward",
  volume: "volumeHigh",
  volumeMute: "volumeMute",
  loop: "repeat",
};

/** The controls and brand marks of media players. */
export function MediaGlyph({ kind, className }: { kind: string; className?: string }) {
  return (
    <IconFrame className={className} data-media-glyph={kind}>
      {drawings[kind] ?? <SpriteDrawing name={icons[kind] ?? "expand"} />}
    </IconFrame>
  );
}
