import { InteractionsClient } from "@zundra/gateway/interactions";
import type { PayingOptions } from "../contracts/paying-options.ts";

/** Asks Gemini on the given key. One that others pay for is renewed, as long as they pay. */
export function interactionsClient(paying: PayingOptions, apiKey: string): InteractionsClient {
  const { getGeminiBaseUrl, getApiBillingSource, refreshKey } = paying;
  const isOnCredits = () => getApiBillingSource?.() === "zundra-credits";
  const renew = async () => {
    const renewed = await refreshKey?.();
    return isOnCredits() ? renewed : undefined;
  };
  return new InteractionsClient({
    apiKey,
    baseUrl: getGeminiBaseUrl?.(),
    ...(isOnCredits() && { refreshKey: renew }),
  });
}
