import { useMemo, useState } from "react";
import { ReadingText } from "../../../kit/reading/reading-text.tsx";
import { textDirection } from "../../../kit/reading/reading-script.ts";
import { useTranslation } from "../../../store/language.tsx";
import { ScrollGroup } from "../../../content/scroll-group.tsx";
import { fieldRows } from "../value-rows.ts";
import "./result-table.css";

type Fields = Record<string, unknown>;

/** So many rows more at each press. */
const rowsAtATime = 40;

/** Records that a tool answered, as a table: one column for each name that any of them has. */
export function ResultTable({ rows }: { rows: readonly Fields[] }) {
  const { t } = useTranslation();
  const [shown, setShown] = useState(rowsAtATime);
  const { columns, cells } = useMemo(() => {
    const cells = rows.map(
      (row) => new Map(fieldRows(row, t).map(({ label, value }) => [label, value])),
    );
    return { cells, columns: [...new Set(cells.flatMap((row) => [...row.keys()]))] };
  }, [rows, t]);
  if (columns.length === 0) return <p className="card-note">{t("operation.resultShared")}</p>;

  const left = cells.length - shown;
  return (
    <div className="detail-card">
      <ScrollGroup label={t("activity.resultTable")} className="result-table">
        <table dir={textDirection(columns.join(" "))}>
          <caption>{t("activity.resultRows", { count: cells.length })}</caption>
          <thead>
            <tr>
              {columns.map((column) => (
                <th key={column} scope="col">
                  {column}
                </th>
              ))}
            </tr>
          </thead>
          <tbody>
            {cells.slice(0, shown).map((row, index) => (
              // oxlint-disable-next-line react/no-array-index-key -- rows have no other name
              <tr key={index}>
                {columns.map((column) => (
                  <Cell key={column} value={row.get(column) || "—"} />
                ))}
              </tr>
            ))}
          </tbody>
        </table>
      </ScrollGroup>
      {left > 0 && (
        <button type="button" className="detail-more" onClick={() => setShown(shown + rowsAtATime)}>
          {t("activity.moreRows", { count: Math.min(rowsAtATime, left) })}
        </button>
      )}
    </div>
  );
}

function Cell({ value }: { value: string }) {
  return /^-?\d+(?:\.\d+)?$/.test(value) ? (
    <td dir="ltr" className="is-number">
      {value}
    </td>
  ) : (
    <td>
      <ReadingText text={value} />
    </td>
  );
}
