import { createContext, useContext } from "react";

interface RowAround {
  /** False outside any row. */
  isOpen: boolean;
  /** The id of the row, or its title. */
  detailId: string;
}

export const RowContext = createContext<RowAround>({ isOpen: false, detailId: "" });

/** The row in whose body something stands. */
export const useRowAround = (): RowAround => useContext(RowContext);
