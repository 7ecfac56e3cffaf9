import { Icon } from "../../kit/icons/icon.tsx";
import { useTranslation } from "../../store/language.tsx";
import { zundraToolShortName } from "../../tools/tool-call.ts";
import { toolWordOf } from "./tool-words.ts";

/** Code in a line of text; the names of our tools give way to what users call them. */
export function CodeSpan({ text, inThoughts }: { text: string; inThoughts: boolean }) {
  const { t } = useTranslation();
  const name = text.trim();
  const word = toolWordOf(name, inThoughts);
  if (!word) return <code>{zundraToolShortName(name) ?? text}</code>;
  const [key, icon] = word;
  return (
    <span className="thinking-tool-reference" data-tooltip={name} data-tool-name={name}>
      <Icon name={icon} />
      {t(`toolName.${key}`)}
    </span>
  );
}
