import { firstText, recordsIn } from "../values.ts";

/** A file, event or task in a list. */
export type WorkspaceEntry = {
  id: string | undefined;
  title: string;
  url: string;
  mimeType: string | undefined;
  /** When it is, is due or was changed, as Google tells it. */
  time: string | undefined;
  /** "completed" for a task that is done. */
  status: string | undefined;
};

/** What was found or made in Google Workspace. */
export type WorkspaceItem = {
  /** What the tool was asked for: "create_doc", "calendar_list", … */
  action: string;
  /** "google_doc", "google_calendar", … */
  kind: string;
  /** Nothing for a list. */
  id: string | undefined;
  title: string;
  url: string;
  subtitle: string;
  /** The beginning of a text. */
  snippet: string | undefined;
  items: readonly WorkspaceEntry[] | undefined;
};

type Fields = Record<string, unknown>;

const text = (...values: unknown[]) => firstText(values) || undefined;

const ids = ["id", "documentId", "spreadsheetId", "eventId", "taskId", "draftId"] as const;

const entryOf = (entry: Fields): WorkspaceEntry => ({
  id: text(entry.id),
  title: firstText([entry.title]),
  url: firstText([entry.url]),
  mimeType: text(entry.mimeType),
  time: text(entry.start, entry.due, entry.time),
  status: text(entry.status, entry.type, entry.kind),
});

/** The same, also where others have told of it, who have names of their own for some facts. */
export function workspaceItemFrom(item: Fields): WorkspaceItem {
  return {
    action: firstText([item.action]),
    kind: firstText([item.kind]),
    id: text(...ids.map((name) => item[name])),
    title: firstText([item.title, item.subject, item.query]),
    url: firstText([item.url]),
    subtitle: firstText([item.subtitle]),
    snippet: text(item.snippet),
    items: Array.isArray(item.items) ? recordsIn(item.items).map(entryOf) : undefined,
  };
}
