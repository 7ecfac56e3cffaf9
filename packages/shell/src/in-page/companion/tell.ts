import type { CompanionEvent } from "./messages.ts";

declare const tellShell: (json: string) => void;

export const tell = (event: CompanionEvent) => tellShell(JSON.stringify(event));
