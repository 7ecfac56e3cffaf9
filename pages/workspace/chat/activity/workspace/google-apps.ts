import type { Translate } from "@zundra/localization/strings";
import { parseAddress } from "@zundra/protocol/addresses";
import type { WorkspaceEntry } from "@zundra/protocol/tool-finds/workspace-items";
import { firstText } from "../../../facts/tools/tool-call.ts";

/** An app of Google Workspace, by the name of its picture. */
export type GoogleApp =
  | "google-docs"
  | "google-sheets"
  | "google-slides"
  | "google-drive"
  | "google-calendar"
  | "google-tasks"
  | "gmail"
  | "google";

const madeWith = new Map<string, GoogleApp>([
  ["create_doc", "google-docs"],
  ["create_sheet", "google-sheets"],
  ["create_slides", "google-slides"],
]);
const families: readonly (readonly [start: string, app: GoogleApp])[] = [
  ["drive_", "google-drive"],
  ["calendar_", "google-calendar"],
  ["gmail_", "gmail"],
  ["tasks_", "google-tasks"],
];

export function googleAppOfAction(action: string): GoogleApp {
  const name = action.toLowerCase();
  const family = families.find(([start]) => name.startsWith(start));
  return madeWith.get(name) ?? family?.[1] ?? "google";
}

const docsHost = "docs.google.com";

/** The app to which something belongs, as far as it tells. */
export function googleAppKind(
  { url, mimeType = "", status = "" }: WorkspaceEntry,
  fallback: GoogleApp,
): GoogleApp {
  const mime = mimeType.toLowerCase();
  const kind = status.toLowerCase();
  const { hostname = "", pathname = "" } = parseAddress(url) ?? {};
  const isDoc = (path: string) => hostname === docsHost && pathname.startsWith(path);
  // "Spreadsheets" and "presentations" are documents, too, in the words of office formats.
  if (mime.includes("spreadsheet") || kind.includes("google sheets") || isDoc("/spreadsheets")) {
    return "google-sheets";
  }
  if (mime.includes("presentation") || kind.includes("google slides") || isDoc("/presentation")) {
    return "google-slides";
  }
  if (mime.includes("document") || kind.includes("google docs") || isDoc("/document")) {
    return "google-docs";
  }
  if (kind.includes("calendar") || hostname === "calendar.google.com") return "google-calendar";
  if (kind.includes("gmail") || hostname === "mail.google.com") return "gmail";
  if (kind.includes("tasks")) return "google-tasks";
  const isFile = mime.includes("folder") || kind.includes("drive");
  return isFile || hostname === "drive.google.com" ? "google-drive" : fallback;
}

const services = new Map([
  ["create_doc", ["Google Docs", "status.done"]],
  ["create_sheet", ["Google Sheets", "status.done"]],
  ["create_slides", ["Google Slides", "status.done"]],
  ["drive_search", ["Google Drive", "search.results"]],
  ["drive_read", ["Google Drive", "source.state.read"]],
  ["calendar_list", ["Google Calendar", "schedule.title"]],
  ["calendar_create", ["Google Calendar", "status.done"]],
  ["tasks_list", ["Google Tasks", "ui.4bc74b21357c"]],
  ["tasks_create", ["Google Tasks", "status.done"]],
  ["gmail_draft", ["Gmail", "status.done"]],
] as const);

/** What was used, and what came of it. */
export function googleService(action: string, t: Translate): { label: string; badge: string } {
  const known = services.get(action as "create_doc");
  return { label: known?.[0] ?? "Google Workspace", badge: t(known?.[1] ?? "status.done") };
}

const escaped = (text: string) => text.replace(/[.*+?^${}()|[\]\\]/g, String.raw`\$&`);

/** What something is called, without the name of the service before or behind it. */
export function googleSubject(given: unknown, label: string): string {
  const name = escaped(label);
  return firstText([given])
    .replace(new RegExp(`^${name}\\s*[:·–—-]\\s*`, "i"), "")
    .replace(new RegExp(`\\s*[:·–—-]\\s*${name}$`, "i"), "")
    .trim();
}

/** When something is, as users read it. A task that waits for its turn has no time. */
export function googleTime(given: string, locale: string): string {
  const date = /^\d{4}-\d\d-\d\d(?:T|$)/.test(given) ? new Date(given) : undefined;
  if (!date || Number.isNaN(date.getTime())) return given === "needsAction" ? "" : given;
  // Days come without an hour, or with midnight in Greenwich.
  const isDay = /^.{10}(?:T00:00:00(?:\.000)?Z)?$/.test(given);
  const form = isDay ? { timeZone: "UTC" } : ({ timeStyle: "short" } as const);
  return date.toLocaleString(locale, { dateStyle: "medium", ...form });
}
