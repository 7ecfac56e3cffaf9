import { memo, useDeferredValue, useRef } from "react";
import { childTokens } from "../../facts/markdown/tokens.ts";
import type { TableCell, TableToken } from "../../facts/markdown/tokens.ts";
import { textDirection, tokenPlainText } from "../../kit/reading/reading-script.ts";
import { useTranslation } from "../../store/language.tsx";
import { CopyButton } from "../copy-button.tsx";
import { useNearView } from "../near-view.ts";
import { ScrollGroup } from "../scroll-group.tsx";
import { drawInlines } from "./inlines.tsx";
import type { Drawing } from "./prose.ts";
import { readingAttributes } from "./text-run.tsx";

/** Cells as a spreadsheet takes them. */
const copyTextOf = ({ header, rows }: TableToken) =>
  [header, ...rows].map((row) => row.map(({ text }) => text).join("\t")).join("\n");

const dashedPhrase = /^\s*——[\p{L}\p{N}][^—\n]{0,15}——\s*$/u;

/** Cells with more characters may break; shorter ones are read at a glance. */
const longestLine = 28;

/** More cells than fit a large window: the others are drawn when nothing else is to do. */
const cellsAtOnce = 1000;

interface RowProps {
  cells: readonly TableCell[];
  drawing: Drawing;
}

/** A row is drawn again only when it has changed: tables arrive row by row. */
const Row = memo(function Row({ cells, drawing }: RowProps) {
  return (
    <tr>
      {cells.map((cell, index) => {
        const Cell = cell.header ? "th" : "td";
        const tokens = childTokens(cell.tokens);
        return (
          <Cell
            // oxlint-disable-next-line react/no-array-index-key -- columns have no other name
            key={index}
            {...readingAttributes(tokens, drawing)}
            align={cell.align ?? undefined}
            data-long={cell.text.length > longestLine ? "" : undefined}
            className={dashedPhrase.test(cell.text) ? "reading-glue" : undefined}
          >
            {drawInlines(tokens, drawing)}
            {drawing.marks.media.get(cell)?.after}
          </Cell>
        );
      })}
    </tr>
  );
});

export function Table({ token, drawing }: { token: TableToken; drawing: Drawing }) {
  const { t } = useTranslation();
  const { header, rows } = token;
  const few = rows.slice(0, Math.ceil(cellsAtOnce / header.length));
  const drawn = useDeferredValue(rows, few);
  const shown = rows.length > few.length ? drawn : rows;
  const place = useRef<HTMLDivElement>(null);
  const isNear = useNearView(place);
  const words = header.map((cell) => tokenPlainText(childTokens(cell.tokens))).join(" ");
  return (
    <div ref={place} className="table-wrap" dir={textDirection(words)}>
      {isNear && (
        <div className="table-toolbar">
          <CopyButton getText={() => copyTextOf(token)} labelKey="turn.copyTable" />
        </div>
      )}
      <ScrollGroup label={t("activity.resultTable")} className="table-scroll">
        <table>
          <thead>
            <Row cells={header} drawing={drawing} />
          </thead>
          <tbody>
            {shown.map((cells, index) => (
              // oxlint-disable-next-line react/no-array-index-key -- rows have no other name
              <Row key={index} cells={cells} drawing={drawing} />
            ))}
          </tbody>
        </table>
      </ScrollGroup>
    </div>
  );
}
