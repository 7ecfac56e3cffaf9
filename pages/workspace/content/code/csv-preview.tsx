import type { TableData } from "../../facts/artifacts/tables.ts";
import { useTranslation } from "../../store/language.tsx";
import { ScrollGroup } from "../scroll-group.tsx";
import { useCodeOpener } from "./use-code-canvas.ts";
import type { CodePlace } from "./use-code-canvas.ts";

/** A longer table is for the canvas, where there is one. */
const mostRows = { besideCanvas: 10, alone: 200 };

interface CsvPreviewProps {
  table: TableData;
  place: CodePlace;
}

/** The beginning of a table that was written as code. */
export function CsvPreview({ table: { headers, rows }, place }: CsvPreviewProps) {
  const { t } = useTranslation();
  const onOpen = useCodeOpener(place);
  const shownRows = onOpen ? mostRows.besideCanvas : mostRows.alone;
  return (
    <>
      <ScrollGroup label={t("activity.resultTable")} className="csv-scroll">
        <table>
          <thead>
            <tr>
              <th>#</th>
              {headers.map((header, index) => (
                // oxlint-disable-next-line react/no-array-index-key -- columns have no other name
                <th key={index}>{header || `Col ${index + 1}`}</th>
              ))}
            </tr>
          </thead>
          <tbody>
            {rows.slice(0, shownRows).map((row, index) => (
              // oxlint-disable-next-line react/no-array-index-key -- rows have no other name
              <tr key={index}>
                <td>{index + 1}</td>
                {row.map((cell, column) => (
                  // oxlint-disable-next-line react/no-array-index-key -- columns have no other name
                  <td key={column}>{cell}</td>
                ))}
              </tr>
            ))}
          </tbody>
        </table>
      </ScrollGroup>
      {onOpen && rows.length > shownRows && (
        <button type="button" className="code-collapse-bar" onClick={onOpen}>
          {t("turn.moreRowsInCanvas", { count: rows.length })}
        </button>
      )}
    </>
  );
}
