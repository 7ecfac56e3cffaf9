import type { Translate } from "@zundra/localization/strings";
import { Fragment } from "react";
import type { ReactNode } from "react";

export function versionLabel(version: string | undefined): string | undefined {
  const text = version?.trim();
  if (!text) return undefined;
  return /^v/i.test(text) ? text : `v${text}`;
}

const browserMarks: readonly (readonly [RegExp, string])[] = [
  [/\bEdg\//, "Microsoft Edge"],
  [/\bOPR\//, "Opera"],
  [/\bFirefox\//, "Firefox"],
  [/\bChrome\//, "Google Chrome"],
  [/\bSafari\//, "Safari"],
];

/** The browser that shows this page. */
export const currentBrowserName = (userAgent = navigator.userAgent): string | undefined =>
  browserMarks.find(([mark]) => mark.test(userAgent))?.[1];

const steps = [
  { unit: "second", seconds: 1, below: 60 },
  { unit: "minute", seconds: 60, below: 3_600 },
  { unit: "hour", seconds: 3_600, below: 86_400 },
  { unit: "day", seconds: 86_400, below: Infinity },
] as const;

/** How long ago something was, in the page's language. A time to come counts as now. */
export function relativeTime(
  time: string | number,
  now = Date.now(),
  language = document.documentElement.lang || "en",
): string {
  const passed = Math.max(0, Math.round((now - new Date(time).getTime()) / 1000));
  const { unit, seconds } = steps.find(({ below }) => passed < below) ?? steps[3];
  return new Intl.RelativeTimeFormat(language, { numeric: "auto" }).format(
    -Math.round(passed / seconds),
    unit,
  );
}

const marker = "\ue000ZUNDRA_DEVICE\ue001";

/**
 * A sentence that names a device. The name stands apart from the text around it, so that one in
 * another direction doesn't turn the sentence round.
 */
export function deviceSentence(
  translate: Translate,
  keyWithDevice: string,
  keyWithoutDevice: string,
  device: string | undefined,
): ReactNode {
  if (!device) return translate(keyWithoutDevice);
  const [first, ...rest] = translate(keyWithDevice, { device: marker }).split(marker);
  if (rest.length === 0) return translate(keyWithDevice, { device });
  return (
    <>
      {first}
      {rest.map((text, index) => (
        // oxlint-disable-next-line react/no-array-index-key -- pieces of a sentence keep their places
        <Fragment key={index}>
          <bdi>{device}</bdi>
          {text}
        </Fragment>
      ))}
    </>
  );
}
