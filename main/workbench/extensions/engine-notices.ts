import { extractResetDuration, parseDurationText } from "@zundra/protocol/error-markers";
import type { RuntimeNotice } from "../contracts/runtime-contract.ts";

type Wording = Pick<RuntimeNotice, "category" | "title" | "description">;

const source = "Add a Gemini API key or use Zundra credits in Settings";

/** The first that fits decides, wherever its words stand. */
const kinds: readonly (readonly [RegExp, Wording])[] = [
  [
    /quota|rate.?limit|resource.?exhausted|allowance/i,
    {
      category: "quota",
      title: "Google AI quota reached",
      description: `${source}, or wait for reset.`,
    },
  ],
  [
    /authenticat|sign.?in|oauth|credential|log.?in/i,
    {
      category: "auth",
      title: "Google AI sign-in needed",
      description: "Reconnect Google AI or switch source in Settings.",
    },
  ],
  [
    /(?:mcp|extension|plugin|tool).*(?:unavailable|failed|error|not found)|(?:unavailable|failed|error).*(?:mcp|extension|plugin)/i,
    {
      title: "A connected tool is unavailable",
      description: "Review its connection in Settings. Other available tools can still be used.",
    },
  ],
  [
    /context.*(?:limit|full|length)|token.*limit/i,
    {
      title: "This chat has reached its context limit",
      description: "Start a new chat with the details you want to carry forward.",
    },
  ],
  [
    /access denied|not permitted|\b(?:denied|blocked)\b/i,
    {
      title: "An action was blocked by access settings",
      description:
        "Review the action and this chat's permissions before retrying. Your current access settings remain in effect.",
    },
  ],
  [
    /sandbox|permission/i,
    {
      title: "Check this chat’s permissions",
      description: "Review folder access and permission settings before continuing.",
    },
  ],
  [
    /(?:update|upgrade).*(?:available|required|needed)|outdated|unsupported version/i,
    {
      title: "A Zundra component needs an update",
      description: "Check for an update in Settings → About.",
    },
  ],
];

const failure: Wording = {
  title: "Couldn’t complete this request",
  description: "Please try again, or check your connection in Settings.",
};
const anything: Wording = {
  title: "Service notice",
  description: "A connected service reported an issue that may affect this task.",
};

/** Says in the program's words what the engine tells of its own condition. The engine's are nobody's to read. */
export function zundraNotice(notice: Readonly<Record<string, unknown>>): RuntimeNotice {
  const text = [notice.title, notice.description]
    .filter((part) => typeof part === "string")
    .join(" ");
  const severity = (["error", "warning", "info"] as const).find(
    (known) => known === notice.severity,
  );
  const wording =
    kinds.find(([pattern]) => pattern.test(text))?.[1] ??
    (severity === "error" ? failure : anything);
  const time = wording.category === "quota" && parseDurationText(extractResetDuration(text) ?? "");
  return {
    severity: severity ?? "info",
    ...wording,
    ...(time && { description: `Resets in ${time}. ${source}.` }),
  };
}
