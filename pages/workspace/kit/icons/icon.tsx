import type { ReactNode } from "react";
import type { IconName, InlineIconName, SpriteIconName } from "../../facts/icons/icon-drawings.ts";
import { IconSprite as installSprite } from "./icon-sprite.ts";
import "./icon.css";

export type { IconName } from "../../facts/icons/icon-drawings.ts";

const folderWithFreeCorner =
  "M10.5 20H4a2 2 0 0 1-2-2V5a2 2 0 0 1 2-2h3.9a2 2 0 0 1 1.69.9l.81 1.2a2 2 0 0 0 1.67.9H20a2 2 0 0 1 2 2v3.3";

const inlineDrawings: Record<InlineIconName, ReactNode> = {
  stop: <rect x="6" y="6" width="12" height="12" rx="2.5" fill="currentColor" stroke="none" />,
  downloadSolid: (
    <>
      <mask id="zundra-download-solid-mask">
        <rect width="24" height="24" fill="white" stroke="none" />
        <path d="M12 6.5v7.5M8.5 11l3.5 3.5 3.5-3.5M8 17.5h8" stroke="black" />
      </mask>
      <circle
        cx="12"
        cy="12"
        r="10"
        fill="currentColor"
        stroke="none"
        mask="url(#zundra-download-solid-mask)"
      />
    </>
  ),
  cloud: (
    <>
      <path d={folderWithFreeCorner} />
      <path d="M15.6 21.5a2.9 2.9 0 1 1 .7-5.7 3.3 3.3 0 0 1 6.2 1.5 2.1 2.1 0 0 1-1 4.2Z" />
    </>
  ),
  github: (
    <>
      <path d={folderWithFreeCorner} />
      <path
        d="M13.6 13.2c1.1 0 2 .5 2.6.9a8 8 0 0 1 3.6 0c.6-.4 1.5-.9 2.6-.9.4 1 .3 1.9.1 2.5.6.7.9 1.5.9 2.4 0 2.7-1.8 4.4-5.4 4.4s-5.4-1.7-5.4-4.4c0-.9.3-1.7.9-2.4-.2-.6-.3-1.5.1-2.5Z"
        fill="currentColor"
        stroke="none"
      />
    </>
  ),
};

const isInline = (name: IconName): name is InlineIconName => Object.hasOwn(inlineDrawings, name);

/** The frame of every icon: a picture beside a text or a name, never the only bearer of meaning. */
export function IconFrame({
  className = "",
  children,
  ...marks
}: {
  className?: string | undefined;
  children: ReactNode;
  [mark: `data-${string}`]: string | undefined;
}) {
  return (
    <svg
      className={`icon ${className}`.trimEnd()}
      viewBox="0 0 24 24"
      aria-hidden="true"
      focusable="false"
      {...marks}
    >
      {children}
    </svg>
  );
}

/** A drawing of the sprite, by the name that it has there. */
export function SpriteDrawing({ name }: { name: SpriteIconName | `file-${string}` }) {
  installSprite();
  return <use href={`#i-${name}`} />;
}

export function Icon({ name, className }: { name: IconName; className?: string | undefined }) {
  return (
    <IconFrame className={className} data-icon={name}>
      {isInline(name) ? inlineDrawings[name] : <SpriteDrawing name={name} />}
    </IconFrame>
  );
}

/** The read receipt of a message. */
export function DoubleCheckGlyph({ className }: { className?: string }) {
  return (
    <IconFrame className={className} data-im-glyph="checkDouble">
      <SpriteDrawing name="checkDouble" />
    </IconFrame>
  );
}
