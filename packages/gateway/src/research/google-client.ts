import type { InteractionsClient } from "../interactions.ts";

/** Whoever asks Google's models for a tool: on a key, or on the user's subscription. */
export type GoogleClient = Pick<
  InteractionsClient,
  "create" | "generateContent" | "withUploadedFiles"
>;
