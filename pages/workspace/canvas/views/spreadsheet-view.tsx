import type { OfficeSheet } from "@zundra/gateway/office-preview/office-preview";
import { useState } from "react";
import { turnTabs } from "../../kit/turn-tabs.ts";
import { useTranslation } from "../../store/language.tsx";
import type { CanvasBodyProps } from "../canvas-body-props.ts";
import { CanvasDataGrid } from "./data-grid.tsx";

/** A workbook, sheet by sheet. */
export function SpreadsheetView({ item }: CanvasBodyProps) {
  const { t } = useTranslation();
  const { content = "", title } = item;
  const sheets = (item.sheets ?? []) as readonly OfficeSheet[];
  const [chosen, setChosen] = useState(0);
  const index = Math.min(chosen, sheets.length - 1);
  const sheet = sheets[index];
  if (!sheet) return <CanvasDataGrid kind="xlsx" source={content} label={title} />;
  return (
    <>
      {sheets.length > 1 && (
        <div className="canvas-file-strip-bar">
          <div className="canvas-file-strip" role="tablist" aria-label={t("ui.b1fd95576597")}>
            {sheets.map(({ name, rows }, place) => (
              <button
                // oxlint-disable-next-line react/no-array-index-key -- two may have the same name
                key={place}
                type="button"
                role="tab"
                aria-selected={place === index}
                tabIndex={place === index ? 0 : -1}
                className={place === index ? "canvas-file-tab active" : "canvas-file-tab"}
                onKeyDown={turnTabs}
                onClick={() => setChosen(place)}
              >
                {name}
                <span className="canvas-sheet-rows">{rows.length}</span>
              </button>
            ))}
          </div>
        </div>
      )}
      <CanvasDataGrid
        key={index}
        kind="xlsx"
        source={content}
        preparsedTable={sheet}
        isCut={sheet.truncated}
        label={sheet.name}
      />
    </>
  );
}
