import type { ReactNode } from "react";
import { browserKind } from "./browser-kind.ts";
import type { BrowserKind } from "./browser-kind.ts";
import { IconFrame, SpriteDrawing } from "../icons/icon.tsx";

export type DeviceKind =
  | "web"
  | "android-tablet"
  | "ipad"
  | "tablet"
  | "iphone"
  | "android-phone"
  | "phone"
  | "macos-desktop"
  | "macos-computer"
  | "windows-computer"
  | "computer";

const solid = { fill: "currentColor", stroke: "none" } as const;

/** A face in two halves, the second one paler. */
const face = (
  <>
    <path
      d="M12.5 3H6a3 3 0 0 0-3 3v12a3 3 0 0 0 3 3h7.5c-.8-2-1.2-4-1.2-6H10c0-4.5.8-8.5 2.5-12Z"
      {...solid}
    />
    <path
      d="M14 3c-1.6 3.3-2.4 6.7-2.5 10.5h2.3c0 2.7.4 5.2 1.2 7.5h3a3 3 0 0 0 3-3V6a3 3 0 0 0-3-3Z"
      opacity="0.46"
      {...solid}
    />
  </>
);

const panes = (
  <path d="M3 3h8.4v8.4H3ZM12.6 3H21v8.4h-8.4ZM3 12.6h8.4V21H3ZM12.6 12.6H21V21h-8.4Z" {...solid} />
);

const robotHead = (
  <>
    <path d="M3.5 17a8.5 8.5 0 0 1 17 0Z" />
    <path d="m7.5 9.6-1.7-2.9M16.5 9.6l1.7-2.9" />
    <path d="M8.8 13.8v.01M15.2 13.8v.01" />
  </>
);

const phoneOutline = <rect x="6.5" y="2.5" width="11" height="19" rx="2.5" />;
const bottomBar = <path d="M10.5 18.5h3" />;

const tablet = (
  <>
    <rect x="4" y="2.5" width="16" height="19" rx="2.5" />
    <path d="M12 5.5v.01M10 18.5h4" />
  </>
);

const browsers: Readonly<Record<BrowserKind, ReactNode>> = {
  chrome: (
    <>
      <circle cx="12" cy="12" r="9.5" />
      <circle cx="12" cy="12" r="3.8" />
      <path d="M12 8.2h8.7M8.7 13.9 4.4 6.4M15.3 13.9 11 21.4" />
    </>
  ),
  safari: (
    <>
      <circle cx="12" cy="12" r="9.5" />
      <path d="m16.5 7.5-3 6-6 3 3-6Z" />
    </>
  ),
  firefox: (
    <>
      <path d="M20.5 9c2 6-2 12.5-8.5 12.5A9.5 9.5 0 0 1 4 7c.3 1 .7 1.6 1.3 2 .5-3 2.5-5.5 5.7-6.5-.5 3 1.5 4 3.5 5.5 1.3 1 2 2.4 2 4a4.5 4.5 0 0 1-8 2.8" />
      <path d="M20.5 9c-.5-1.5-1.4-2.7-2.5-3.5" />
    </>
  ),
  opera: (
    <>
      <circle cx="12" cy="12" r="9.5" />
      <ellipse cx="12" cy="12" rx="4" ry="6.3" />
    </>
  ),
  generic: <SpriteDrawing name="globe" />,
};

const devices: Readonly<Partial<Record<DeviceKind, ReactNode>>> = {
  "macos-computer": face,
  "macos-desktop": face,
  "windows-computer": panes,
  "android-phone": robotHead,
  "android-tablet": robotHead,
  iphone: (
    <>
      {phoneOutline}
      {bottomBar}
      <path d="M11 5.5h2" />
    </>
  ),
  phone: (
    <>
      {phoneOutline}
      {bottomBar}
    </>
  ),
  ipad: tablet,
  tablet,
};

/** A device's platform at a glance; for a page in a browser, that browser's mark. */
export function DeviceGlyph({ kind, deviceName }: { kind: DeviceKind; deviceName?: string }) {
  const browser = kind === "web" ? browserKind(deviceName) : undefined;
  return (
    <IconFrame data-device-glyph={kind} data-browser-brand={browser}>
      {browser ? browsers[browser] : (devices[kind] ?? <SpriteDrawing name="laptop" />)}
    </IconFrame>
  );
}
