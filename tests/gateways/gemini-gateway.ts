import type { Server } from "node:http";
import type { GatewayOptions, GatewayUsage } from "@zundra/gateway/gateway-options";
import type { WebSearchEntry } from "@zundra/protocol/records/web-search";
import { closeServer, listenOnLoopback } from "@zundra/system/loopback-server";
import { onTestFinished } from "vitest";
import { type GeminiDouble, startGeminiDouble } from "../doubles/gemini-api.ts";

export interface GeminiGateway {
  gemini: GeminiDouble;
  address: string;
  usage: GatewayUsage[];
  /** What was told of searches, by the owner that the agent named. */
  searches: { owner: string | undefined; entry: WebSearchEntry }[];
}

/** A gateway for one test, with the double of Google's service behind it. Its token is "token". */
export async function startGeminiGateway(
  create: (options: GatewayOptions) => Server,
): Promise<GeminiGateway> {
  const gemini = await startGeminiDouble();
  const usage: GatewayUsage[] = [];
  const searches: GeminiGateway["searches"] = [];
  const server = create({
    apiKey: () => gemini.key,
    geminiBaseUrl: () => gemini.url,
    getCapabilities: (owner) => ({ onWebSearch: (entry) => searches.push({ owner, entry }) }),
    localToken: "token",
    onUsage: (used) => usage.push(used),
  });
  const port = await listenOnLoopback(server);
  onTestFinished(async () => {
    await closeServer(server);
    await gemini.close();
  });
  return { gemini, address: `http://127.0.0.1:${port}`, usage, searches };
}
