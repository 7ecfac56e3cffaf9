import { useEffect } from "react";

/** Tells the text field which of the proposals a screen reader is to read out. */
export function useActiveOption(
  index: number,
  onActive: (option: string | undefined) => void,
): void {
  useEffect(() => {
    onActive(index < 0 ? undefined : `composer-context-${index}`);
    return () => onActive(undefined);
  }, [index, onActive]);
}
