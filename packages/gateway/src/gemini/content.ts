/** The parts of the Gemini API's requests and answers that the gateways use. */
export interface GeminiPart {
  text?: string;
  /** The text is a thought. */
  thought?: boolean;
  thoughtSignature?: string;
  inlineData?: { mimeType: string; data: string };
  functionCall?: { id?: string; name: string; args?: Record<string, unknown> };
  functionResponse?: {
    id?: string;
    name: string;
    response: Record<string, unknown>;
    parts?: GeminiPart[];
  };
}

export interface GeminiContent {
  role: "user" | "model";
  parts: GeminiPart[];
}

/** The models that sign their calls, and think in levels. Older ones have a budget of tokens. */
export function signsCalls(model: string): boolean {
  return !/^gemini-[12]\b/.test(model);
}
