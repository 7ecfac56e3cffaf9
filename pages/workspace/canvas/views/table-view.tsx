import type { CanvasBodyProps } from "../canvas-body-props.ts";
import { CanvasDataGrid } from "./data-grid.tsx";

/** A text that holds a table. */
export const TableView = ({ item }: CanvasBodyProps) => (
  <CanvasDataGrid
    kind={item.kind === "json" ? "json" : "csv"}
    source={item.content ?? ""}
    isCut={item.truncated}
    label={item.title}
  />
);
