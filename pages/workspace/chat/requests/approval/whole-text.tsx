import type { ReactNode } from "react";
import { useTranslation } from "../../../store/language.tsx";

const blankLines = /((?:^|\n)(?:[^\S\n]*\n){3,})/;

/**
 * A text in which empty lines can't push the rest out of sight: three and more are one mark, which
 * tells how many.
 */
export function WholeText({ text }: { text: string }): ReactNode {
  const { t } = useTranslation();
  return text.split(blankLines).map((part, index) => {
    if (index % 2 === 0) return part;
    const count = part.split("\n").length - (part.startsWith("\n") ? 2 : 1);
    const label = t("activity.outputLines", { count });
    return (
      // oxlint-disable-next-line react/no-array-index-key -- parts have no other name
      <span key={index} className="request-blank" data-tooltip={label}>
        ↵ × {count}
      </span>
    );
  });
}
