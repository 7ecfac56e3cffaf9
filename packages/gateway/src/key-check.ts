import { settings } from "@zundra/protocol/settings";

const timeoutMs = 10_000;

/**
 * Asks the Gemini API whether it takes the key: "accepted", "rejected", or why that could not be
 * found out.
 */
export async function checkGeminiApiKey(
  key: string,
  ask: typeof fetch = fetch,
  origin = settings.google.apiOrigin,
): Promise<string> {
  try {
    const response = await ask(`${origin}/v1beta/models?pageSize=1`, {
      headers: { "x-goog-api-key": key },
      redirect: "error",
      signal: AbortSignal.timeout(timeoutMs),
    });
    await response.body?.cancel();
    if (response.ok) return "accepted";
    if ([400, 401, 403].includes(response.status)) return "rejected";
    return `The Gemini API answered with status ${response.status}.`;
  } catch {
    return "The Gemini API could not be reached.";
  }
}
