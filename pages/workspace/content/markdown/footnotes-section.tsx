import { useContext } from "react";
import { useTranslation } from "../../store/language.tsx";
import { drawBlocks } from "./blocks.tsx";
import type { FootnoteSet } from "./footnotes.ts";
import { noMarks } from "./message-marks.ts";
import { ProseContext, scrollToFootnote } from "./prose.ts";

/** The footnotes below a message, each with a way back. */
export function FootnotesSection({ footnotes }: { footnotes: FootnoteSet }) {
  const { t } = useTranslation();
  const prose = useContext(ProseContext);
  const { scopeId } = prose;
  const marks = { ...noMarks, footnotes: footnotes.refOccurrences };
  return (
    // oxlint-disable-next-line jsx-a11y/prefer-tag-over-role -- no tag says this
    <section
      role="doc-endnotes"
      aria-label={t("markdown.footnotes")}
      className="markdown-footnotes"
    >
      <ol>
        {footnotes.items.map(({ number, identifier, bodyTokens, refCount }) => (
          <li key={identifier} id={`fn-${scopeId}-${number}`} tabIndex={-1}>
            {drawBlocks(bodyTokens, {
              prose,
              marks,
              insideLink: false,
              isGrowing: false,
              wasGrowing: false,
            })}
            {refCount > 0 && (
              <button
                type="button"
                className="markdown-footnote-back"
                aria-label={t("markdown.footnoteBack")}
                onClick={() => scrollToFootnote(`fnref-${scopeId}-${number}-1`)}
              >
                ↩
              </button>
            )}
          </li>
        ))}
      </ol>
    </section>
  );
}
