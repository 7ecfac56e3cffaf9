import { realpathSync } from "node:fs";

/** Where a path leads in the end; nothing for one that leads nowhere. */
export function realPathOf(path: string): string | undefined {
  try {
    return realpathSync(path);
  } catch {
    return undefined;
  }
}
