import { columnName } from "@zundra/gateway/office-preview/sheet";
import { memo, useCallback, useDeferredValue, useMemo, useRef, useState } from "react";
import { Icon } from "../../kit/icons/icon.tsx";
import { useTranslation } from "../../store/language.tsx";
import { CodeView } from "./code-view.tsx";
import { RecentResults } from "../tabs/recent-results.ts";
import { type ScrollView, useScrollView } from "../tabs/scroll-view.ts";
import {
  parseDelimitedTable,
  parseJsonTable,
  type TableData,
} from "../../facts/artifacts/tables.ts";
import { columnStarts } from "./grid-columns.ts";
import { type GridWindow, gridWindow, rowHeight } from "./grid-window.ts";
import {
  formatGridNumber,
  type GridSort,
  type GridStats,
  isSummaryRow,
  numericColumns,
  roundedFrom,
  sortAfterClick,
  statsOf,
  visibleRows,
} from "./grid-values.ts";
import "./grid.css";

interface CanvasDataGridProps {
  kind: "csv" | "json" | "xlsx";
  source: string;
  /** In place of what `source` holds. */
  preparsedTable?: TableData | undefined;
  /** There is more than was read. */
  isCut?: boolean | undefined;
  label: string;
}

const noTable: TableData = { headers: [], rows: [] };

/** A table with what is known of its columns. */
interface Grid {
  table: TableData;
  isNumeric: readonly boolean[];
  /** Where each column begins, in pixels, and where the last one ends. */
  starts: readonly number[];
  stats: GridStats | undefined;
}

function gridOf(table: TableData): Grid {
  const isNumeric = numericColumns(table);
  const starts = columnStarts(table, isNumeric);
  return { table, isNumeric, starts, stats: statsOf(table, isNumeric, undefined) };
}

const jsonGrids = new RecentResults(3, (text) => gridOf(parseJsonTable(text) ?? noTable));
const textGrids = new RecentResults(3, (text) => gridOf(parseDelimitedTable(text)));
const sheetGrids = new WeakMap<TableData, Grid>();

function sheetGrid(table: TableData): Grid {
  const known = sheetGrids.get(table);
  const grid = known ?? gridOf(table);
  if (!known) sheetGrids.set(table, grid);
  return grid;
}

/** A table that can be filtered and sorted. All rows count; only those in sight are drawn. */
export const CanvasDataGrid = memo(function CanvasDataGrid(props: CanvasDataGridProps) {
  const { kind, source, preparsedTable, isCut = false, label } = props;
  const { t, locale } = useTranslation();
  const pane = useRef<HTMLDivElement>(null);
  const [filter, setFilter] = useState("");
  const [sort, setSort] = useState<GridSort>();
  const wanted = useDeferredValue(filter);
  const grid = useMemo(() => {
    if (preparsedTable && preparsedTable.headers.length > 0) return sheetGrid(preparsedTable);
    if (kind === "json") return jsonGrids.of(source);
    // Where a text was cut, its last line may be half of one.
    return textGrids.of(isCut ? source.slice(0, source.lastIndexOf("\n")) : source);
  }, [kind, source, preparsedTable, isCut]);
  const { table, isNumeric, starts } = grid;
  const { headers } = table;
  const rows = useMemo(
    () => visibleRows(table, wanted, sort, locale),
    [table, wanted, sort, locale],
  );
  const stats = useMemo(() => {
    if (isCut) return undefined;
    return rows === table.rows && !sort ? grid.stats : statsOf(table, isNumeric, sort, rows);
  }, [isCut, grid, table, rows, isNumeric, sort]);
  const rowCount = rows.length;
  const select = useCallback(
    (view: ScrollView) => gridWindow(view, starts, rowCount),
    [starts, rowCount],
  );
  const shown = useScrollView(pane, select);
  if (headers.length === 0) return <CodeView content={source} label={label} />;

  return (
    <>
      <div className="canvas-view-bar">
        <label className="canvas-bar-field">
          <Icon name="search" />
          <input
            type="search"
            aria-label={t("canvas.filterRows")}
            placeholder={t("canvas.filterRows")}
            value={filter}
            onChange={({ target }) => {
              setFilter(target.value);
              pane.current?.scrollTo({ top: 0 });
            }}
          />
        </label>
        {stats && <Figures stats={stats} headers={headers} />}
        <output className="canvas-count">
          {t("canvas.rowsCount", { count: rows.length, cols: headers.length })}
        </output>
      </div>
      <section
        ref={pane}
        className="canvas-table-wrap"
        aria-label={label}
        // oxlint-disable-next-line jsx-a11y/no-noninteractive-tabindex -- so that arrow keys scroll it
        tabIndex={0}
      >
        <table
          aria-rowcount={rows.length + 1}
          aria-colcount={headers.length + 1}
          style={{ minWidth: 44 + (starts.at(-1) ?? 0) }}
        >
          <Columns starts={starts} shown={shown} />
          <Head
            headers={headers}
            isNumeric={isNumeric}
            shown={shown}
            sort={sort}
            onSort={(column) => setSort(sortAfterClick(sort, column))}
          />
          <tbody>
            <Gap rows={shown.first} />
            {rows.slice(shown.first, shown.end).map((row, index) => (
              <GridRow
                key={shown.first + index}
                row={row}
                number={shown.first + index + 1}
                table={table}
                isNumeric={isNumeric}
                language={locale}
                firstColumn={shown.firstColumn}
                endColumn={shown.endColumn}
              />
            ))}
            <Gap rows={rows.length - shown.end} />
          </tbody>
        </table>
      </section>
      {isCut && (
        <p className="canvas-table-note">
          <Icon name="alert" />
          {t("local.canvas.tableCut", { count: table.rows.length })}
        </p>
      )}
    </>
  );
});

function Figures({ stats, headers }: { stats: GridStats; headers: readonly string[] }) {
  const { column, sum, average } = stats;
  const label = headers[column] || `Col ${column + 1}`;
  const write = (value: number) => formatGridNumber(plain(value), label, true);
  return (
    // oxlint-disable-next-line jsx-a11y/prefer-tag-over-role -- a fieldset is for what one fills in
    <div className="canvas-figures" role="group" aria-label={label}>
      <span>{label}</span>
      <span>
        Σ <b>{write(sum)}</b>
      </span>
      <span>
        Avg <b>{write(average)}</b>
      </span>
    </div>
  );
}

/** Without an exponent, which no cell would have. */
const plain = (value: number) =>
  Math.abs(value) >= 1e21 || (value !== 0 && Math.abs(value) < 1e-6)
    ? value.toFixed(6)
    : String(value);

/** In the place of rows that are out of sight. */
const Gap = ({ rows }: { rows: number }) =>
  rows > 0 && (
    <tr aria-hidden="true" className="canvas-grid-gap" style={{ height: rows * rowHeight }}>
      <td>{null}</td>
    </tr>
  );

function Columns({ starts, shown }: { starts: readonly number[]; shown: GridWindow }) {
  const { firstColumn, endColumn } = shown;
  const at = (column: number) => starts[column] ?? 0;
  const widths = Array.from(
    { length: endColumn - firstColumn },
    (_, index) => at(firstColumn + index + 1) - at(firstColumn + index),
  );
  return (
    <colgroup>
      <col style={{ width: 44 }} />
      <col style={{ width: at(firstColumn) }} />
      {widths.map((width, index) => (
        <col key={firstColumn + index} style={{ width }} />
      ))}
      {/* What is left: the columns that are out of sight, and the room beside a narrow table. */}
      <col />
    </colgroup>
  );
}

interface HeadProps {
  headers: readonly string[];
  isNumeric: readonly boolean[];
  shown: GridWindow;
  sort: GridSort | undefined;
  onSort: (column: number) => void;
}

const columnClass = (column: number, isNumeric: boolean) =>
  isNumeric ? "is-num" : column === 0 ? "is-primary-col" : undefined;

function Head({ headers, isNumeric, shown, sort, onSort }: HeadProps) {
  const { t } = useTranslation();
  const { firstColumn, endColumn } = shown;
  return (
    <thead>
      <tr>
        <th scope="col">#</th>
        <td aria-hidden="true" />
        {headers.slice(firstColumn, endColumn).map((header, index) => {
          const column = firstColumn + index;
          const isSorted = sort?.column === column;
          const order = !isSorted ? "none" : sort.isDescending ? "descending" : "ascending";
          return (
            // oxlint-disable-next-line jsx-a11y/control-has-associated-label -- its button has a text
            <th
              key={column}
              scope="col"
              className={columnClass(column, isNumeric[column] ?? false)}
              aria-sort={order}
              aria-colindex={column + 2}
              data-tooltip={t("canvas.sortHint")}
            >
              <button type="button" className="canvas-column" onClick={() => onSort(column)}>
                <span className="canvas-letter">{columnName(column)}</span>
                <span dir="auto">{header || `Col ${column + 1}`}</span>
                <span className="canvas-sort" aria-hidden="true">
                  {{ none: "↕", ascending: "↑", descending: "↓" }[order]}
                </span>
              </button>
            </th>
          );
        })}
        <td aria-hidden="true" />
      </tr>
    </thead>
  );
}

interface GridRowProps {
  row: readonly string[];
  /** Counted from 1. */
  number: number;
  table: TableData;
  isNumeric: readonly boolean[];
  language: string;
  firstColumn: number;
  endColumn: number;
}

/** Of a longer text a cell shows only the beginning. */
const longText = 40;

const GridRow = memo(function GridRow(props: GridRowProps) {
  const { row, number, table, isNumeric, language, firstColumn, endColumn } = props;
  const { headers, hasDecimalComma } = table;
  return (
    <tr aria-rowindex={number + 1} className={isSummaryRow(row) ? "is-summary-row" : undefined}>
      <td>{number}</td>
      <td aria-hidden="true" />
      {headers.slice(firstColumn, endColumn).map((header, index) => {
        const column = firstColumn + index;
        const isNumber = isNumeric[column] ?? false;
        const stored = row[column] ?? "";
        // "1.234" is more than a thousand there, and shown so already.
        const isPlain = isNumber && !(hasDecimalComma && stored.includes("."));
        const text = formatGridNumber(stored, header, isPlain, language);
        return (
          <td
            key={column}
            dir="auto"
            className={columnClass(column, isNumber)}
            data-tooltip={text.length > longText ? text.slice(0, 2000) : roundedFrom(stored, text)}
          >
            {text.slice(0, 400)}
          </td>
        );
      })}
      <td aria-hidden="true" />
    </tr>
  );
});
