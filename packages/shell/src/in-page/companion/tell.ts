import type { CompanionEvent } from "./messages.ts";

/** May come later than the script. */
const shell = globalThis as { tellShell?: (json: string) => void };

export const tell = (event: CompanionEvent) => shell.tellShell?.(JSON.stringify(event));
