const ours = /^call_[\da-f]{12}_?/;

/** Gemini's ids can come again in a later answer; agents need some that never do. */
export function agentCallId(geminiId = ""): string {
  return `call_${crypto.randomUUID().slice(-12)}${geminiId && `_${geminiId}`}`;
}

/** The id that Gemini gave the call, if it did. */
export function geminiCallId(agentId: string): string | undefined {
  return ours.test(agentId) ? agentId.replace(ours, "") || undefined : undefined;
}
