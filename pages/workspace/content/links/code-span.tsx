import { t } from "@zundra/localization/strings";
import type { ReactNode } from "react";
import { zundraToolShortName } from "../../facts/tools/tool-call.ts";
import { toolWordOf } from "../../facts/tools/tool-words.ts";
import { Icon } from "../../kit/icons/icon.tsx";

/** Code in a line of text; the names of our tools give way to what users call them. */
export function drawCodeSpan(text: string, inThoughts: boolean): ReactNode {
  const name = text.trim();
  // All our tools have names of several words.
  const word = name.includes("_") ? toolWordOf(name, inThoughts) : undefined;
  if (!word) return <code>{zundraToolShortName(name) ?? text}</code>;
  const [key, icon] = word;
  return (
    <span className="thinking-tool-reference" data-tooltip={name} data-tool-name={name}>
      <Icon name={icon} />
      {t(`toolName.${key}`)}
    </span>
  );
}
