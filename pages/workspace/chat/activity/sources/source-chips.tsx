import { useState } from "react";
import { useLinkOpener } from "../../../content/use-link-opener.ts";
import type { Source } from "../../../facts/links/source-collector.ts";
import {
  sourceDisplayLabel,
  sourceHostName,
  unnamedSource,
} from "../../../facts/links/source-labels.ts";
import { useResolvedSourceUrl } from "../../../kit/sources/use-resolved-source.ts";
import { useSourceTitle } from "../../../kit/sources/web-source.tsx";
import { useTranslation } from "../../../store/language.tsx";
import { LabelledLine } from "../parts/labelled-line.tsx";
import { WholeToggle } from "../parts/whole-toggle.tsx";
import "./source-chips.css";

interface SourceChipProps {
  source: Pick<Source, "label" | "url">;
  chatId: string;
  /** Which of several pages of one site it is. */
  occurrence?: number | undefined;
}

/** A page that an agent names, by its site. */
export function SourceChip({ source, chatId, occurrence }: SourceChipProps) {
  const { t } = useTranslation();
  const { url, pending } = useResolvedSourceUrl(source.url);
  const address = url ?? source.url;
  const { title, detail } = useSourceTitle(source.label, address, chatId);
  const open = useLinkOpener(chatId, title === unnamedSource ? undefined : title);
  const host = sourceHostName(address);
  const label = host === unnamedSource ? sourceDisplayLabel(source.label, source.url) : host;
  const tooltip = url
    ? [detail && title, url].filter(Boolean).join("\n")
    : t(pending ? "source.checking" : "source.retry");
  return (
    <button
      type="button"
      className="source-chip"
      data-tooltip={tooltip}
      aria-busy={pending || undefined}
      onClick={() => open(address)}
    >
      <bdi>{label}</bdi>
      {occurrence !== undefined && label !== unnamedSource && <sub>{occurrence}</sub>}
    </button>
  );
}

interface SourceChipsProps {
  sources: readonly Pick<Source, "label" | "url">[];
  chatId: string;
  limit?: number | undefined;
}

const nameOf = ({ label, url }: Pick<Source, "label" | "url">) => {
  const host = sourceHostName(url);
  return host === unnamedSource ? label : host;
};

export function SourceChips({ sources, chatId, limit = sources.length }: SourceChipsProps) {
  if (sources.length === 0) return null;
  const counts = new Map<string, number>();
  const numbered = sources.map((source) => {
    const name = nameOf(source);
    const occurrence = (counts.get(name) ?? 0) + 1;
    counts.set(name, occurrence);
    return { source, name, occurrence };
  });
  return (
    <div className="source-chips">
      {numbered.slice(0, limit).map(({ source, name, occurrence }) => (
        <SourceChip
          key={source.url}
          source={source}
          chatId={chatId}
          occurrence={(counts.get(name) ?? 0) > 1 ? occurrence : undefined}
        />
      ))}
    </div>
  );
}

const fewest = 6;

/** The pages behind an answer or a search. */
export function SourcePagesSection({ sources, chatId }: Omit<SourceChipsProps, "limit">) {
  const { t } = useTranslation();
  const [isWhole, setWhole] = useState(false);
  if (sources.length === 0) return null;
  const { length: count } = sources;
  return (
    <LabelledLine icon="link" title={t("search.sourcePages")} className="source-pages">
      <SourceChips sources={sources} chatId={chatId} limit={isWhole ? undefined : fewest} />
      {count > fewest && (
        <WholeToggle isWhole={isWhole} onChange={setWhole}>
          {t(isWhole ? "search.fewerSources" : "search.allSources", { count })}
        </WholeToggle>
      )}
    </LabelledLine>
  );
}
