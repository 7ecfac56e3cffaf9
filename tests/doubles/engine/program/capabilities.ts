import type { Offered } from "./expectations.ts";
import { unlucky } from "./luck/waiting.ts";

export interface Capabilities {
  promptCapabilities: { image: boolean; audio: boolean; embeddedContext: boolean };
  mcpCapabilities: { http: boolean };
  sessionCapabilities: Record<string, object>;
  _meta?: { antigravity: { systemPrompt: { append: boolean } } };
}

const lacks = (name: string) => unlucky("lacks", name) !== undefined;

/** What this process offers: all but what it is made to lack. */
export function capabilitiesOf(): Capabilities {
  const names = ["close", "resume", "additionalDirectories", "systemPrompt"];
  const kept = names.filter((name) => !lacks(name));
  return {
    promptCapabilities: {
      image: !lacks("image"),
      audio: !lacks("audio"),
      embeddedContext: !lacks("embeddedContext"),
    },
    mcpCapabilities: { http: !lacks("http") },
    sessionCapabilities: Object.fromEntries(kept.map((name) => [name, {}])),
    // The older way to give an instruction.
    ...(!kept.includes("systemPrompt") &&
      !lacks("instruction") && { _meta: { antigravity: { systemPrompt: { append: true } } } }),
  };
}

export function offeredBy(version: string, capabilities: Capabilities): Offered {
  const { sessionCapabilities, mcpCapabilities, _meta } = capabilities;
  const older = _meta ? "meta" : "not at all";
  return {
    version,
    instruction: "systemPrompt" in sessionCapabilities ? "systemPrompt" : older,
    directories: "additionalDirectories" in sessionCapabilities,
    http: mcpCapabilities.http,
  };
}
