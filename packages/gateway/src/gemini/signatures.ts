import { isRecord } from "@zundra/protocol/values";

/** A search that the gateway made in the middle of an answer. */
export interface PastSearch {
  id?: string | undefined;
  name: string;
  args: Record<string, unknown>;
  result: string;
  /** The model has gone on after it, in a new step. */
  isRead: boolean;
}

/** What an agent keeps for us, sealed, in a thought, and brings back with every later request. */
export interface Keepsake {
  /** Only the model that signed takes its signature back. */
  model: string;
  signature?: string | undefined;
  search?: PastSearch | undefined;
}

export function seal(keepsake: Keepsake): string {
  return JSON.stringify(keepsake);
}

/** Nothing for a thought that is not ours: agents keep those of other models too. */
export function unseal(text: unknown): Keepsake | undefined {
  if (typeof text !== "string" || !text.startsWith('{"model":')) return undefined;
  try {
    const value: unknown = JSON.parse(text);
    return isRecord(value) && typeof value.model === "string"
      ? (value as unknown as Keepsake)
      : undefined;
  } catch {
    return undefined;
  }
}
