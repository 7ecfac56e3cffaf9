import type { EventArguments } from "@zundra/protocol/page-api/types";

/** Where a `zundra:` address leads. */
export type DeepLink = EventArguments<"app:deep-link">[0];

export const SETTINGS_TABS = [
  "general",
  "appearance",
  "models",
  "agents",
  "tools",
  "notifications",
  "usage",
  "about",
];

const scheme = "zundra://";
const maximumLength = 512;

/** Anybody can make the system open such an address: whatever isn't exactly right leads nowhere. */
export function parseZundraDeepLink(address: unknown): DeepLink | null {
  if (typeof address !== "string" || address.length > maximumLength) return null;
  if (!address.startsWith(scheme) || !URL.canParse(address)) return null;
  const { hostname, username, password, port, pathname, searchParams } = new URL(address);
  if (username || password || port) return null;
  const segments = pathname.split("/").filter(Boolean);
  switch (hostname.toLowerCase()) {
    case "settings":
      return settingsLink(segments);
    case "chat":
      return chatLink(segments, searchParams.get("request"));
    default:
      return null;
  }
}

/** The address among the arguments that the program was started with. */
export function addressIn(args: readonly string[]): string | undefined {
  return args.find((argument) => argument.startsWith(scheme));
}

function settingsLink([tab = "general", ...rest]: readonly string[]): DeepLink | null {
  if (rest.length > 0) return null;
  if (tab === "google") return { kind: "settings", tab: "general", section: "google-billing" };
  return SETTINGS_TABS.includes(tab) ? { kind: "settings", tab } : null;
}

function chatLink([chatId = "", ...rest]: string[], requestId: string | null): DeepLink | null {
  if (rest.length > 0 || !/^[\w-]{1,192}$/.test(chatId)) return null;
  if (requestId === null) return { kind: "chat", chatId };
  return /^[\w:-]{1,192}$/.test(requestId) ? { kind: "chat", chatId, requestId } : null;
}
