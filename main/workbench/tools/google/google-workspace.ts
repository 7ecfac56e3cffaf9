import type { WorkspaceItem } from "@zundra/protocol/tool-finds/workspace-items";
import { isRecord, textOf } from "@zundra/protocol/values";
import { driveActions } from "./google-drive-actions.ts";
import {
  dateOf,
  daysLater,
  type GoogleTime,
  momentOf,
  readTime,
  startOf,
  textOfTime,
} from "./google-times.ts";
import { failure, text } from "../tool-answers.ts";
import type { ToolCall, ToolHandler } from "../tool-call.ts";
import { requiredText } from "../tool-inputs.ts";
import {
  type Action,
  type Arguments,
  readArguments,
  WorkspaceApi,
  WorkspaceError,
} from "./google-workspace-api.ts";

const snippetLength = 220;

const calendarHome = "https://calendar.google.com/calendar/";
const tasksHome = "https://calendar.google.com/calendar/u/0/r/tasks";
const draftsPage = "https://mail.google.com/mail/u/0/#drafts";

const calendarEvents = "/calendar/v3/calendars/primary/events";
const taskList = "/tasks/v1/lists/@default/tasks";

const textOr = (value: unknown, other: string) =>
  typeof value === "string" && value ? value : other;

/** Of whole days an agent names the last one, and Google the one after it. */
function endOf(start: GoogleTime, endTime: string): GoogleTime {
  if (!endTime) {
    return "date" in start
      ? { date: dateOf(momentOf(daysLater(startOf(start), 1))) }
      : momentOf(new Date(startOf(start).getTime() + 3_600_000));
  }
  const end = readTime(endTime);
  if ("date" in end !== "date" in start) {
    throw new WorkspaceError("Give both start_time and end_time with a time of day, or neither.");
  }
  return "date" in end ? { date: dateOf(momentOf(daysLater(startOf(end), 1))) } : end;
}

async function createEvent(api: WorkspaceApi, args: Arguments) {
  const title = args.title || "New Event";
  const start = args.startTime
    ? readTime(args.startTime)
    : momentOf(new Date(Date.now() + 3_600_000));
  const end = endOf(start, args.endTime);
  if (startOf(end) <= startOf(start)) {
    throw new WorkspaceError("An event must end after it begins.");
  }
  const event = await api.ask(
    "calendar",
    calendarEvents,
    "Failed to create Google Calendar event.",
    { json: { summary: title, description: args.content, start, end } },
  );
  const url = textOr(event.htmlLink, calendarHome);
  const time = textOfTime(start);
  const span = "date" in start ? `It is on ${time}` : `It begins at ${time}`;
  return {
    item: {
      kind: "google_calendar",
      id: textOf(event.id),
      title: textOr(event.summary, title),
      url,
      subtitle: `Google Calendar · ${time}`,
      snippet: undefined,
      items: undefined,
    },
    words: `Created Google Calendar event "${title}": ${url}\n${span}, and ends ${"date" in end ? "before" : "at"} ${textOfTime(end)}.`,
  };
}

async function listEvents(api: WorkspaceApi, { startTime, endTime, query }: Arguments) {
  const from = startTime ? startOf(readTime(startTime)) : new Date();
  const last = endTime ? readTime(endTime) : undefined;
  const until = last && ("date" in last ? daysLater(startOf(last), 1) : startOf(last));
  const wanted = new URLSearchParams({
    timeMin: from.toISOString(),
    ...(until && { timeMax: until.toISOString() }),
    ...(query && { q: query }),
    maxResults: "10",
    singleEvents: "true",
    orderBy: "startTime",
  });
  const { items, nextPageToken } = await api.ask(
    "calendar",
    `${calendarEvents}?${wanted.toString()}`,
    "Failed to list Google Calendar events.",
  );
  const events = api.records(items).map(({ summary, start, htmlLink }) => {
    const { dateTime, date } = isRecord(start) ? start : {};
    return {
      id: undefined,
      title: textOr(summary, "Untitled event"),
      url: textOr(htmlLink, calendarHome),
      mimeType: undefined,
      time: textOr(dateTime, textOr(date, "")),
      status: undefined,
    };
  });
  const kind = startTime || endTime || query ? "" : "upcoming ";
  const lines = events.map(({ title, time }) => `- ${title} (${time})`);
  if (nextPageToken) lines.push("[There are more. Ask for a shorter time, or with a query.]");
  return {
    item: {
      kind: "google_calendar",
      id: undefined,
      title: kind ? "Upcoming Google Calendar Events" : "Google Calendar Events",
      url: calendarHome,
      subtitle: `${events.length} ${kind}events`,
      snippet: undefined,
      items: events,
    },
    words: lines.join("\n") || `No ${kind}events found.`,
  };
}

async function createTask(api: WorkspaceApi, args: Arguments) {
  const title = args.title || "New Task";
  // Google keeps the day alone, and that of Greenwich.
  const day = args.startTime && dateOf(readTime(args.startTime));
  const task = await api.ask("tasks", taskList, "Failed to create Google Task.", {
    json: { title, notes: args.content, ...(day && { due: `${day}T00:00:00.000Z` }) },
  });
  return {
    item: {
      kind: "google_tasks",
      id: textOf(task.id),
      title: textOr(task.title, title),
      url: tasksHome,
      subtitle: "Google Tasks · Added to My Tasks",
      snippet: undefined,
      items: undefined,
    },
    words: `Created Google Task "${title}"${day && `, due on ${day}`}.`,
  };
}

async function listTasks(api: WorkspaceApi) {
  const found = await api.ask("tasks", `${taskList}?maxResults=15`, "Failed to list Google Tasks.");
  const tasks = api
    .records(found.items)
    .filter(({ title }) => title)
    .map(({ title, due, status, webViewLink }) => ({
      id: undefined,
      title: textOr(title, ""),
      url: textOr(webViewLink, tasksHome),
      mimeType: undefined,
      time: textOf(due) || undefined,
      status: textOr(status, "needsAction"),
    }));
  return {
    item: {
      kind: "google_tasks",
      id: undefined,
      title: "Google Tasks",
      url: tasksHome,
      subtitle: `${tasks.length} tasks`,
      snippet: undefined,
      items: tasks,
    },
    words:
      tasks
        .map(({ title, status }) => `- ${title}${status === "completed" ? " (completed)" : ""}`)
        .join("\n") || "No tasks found.",
  };
}

async function draftMail(api: WorkspaceApi, args: Arguments) {
  const { to, content } = args;
  // A line break would end the line, and whatever follows would be a line of its own.
  if (/[\p{Cc}\u2028\u2029]/u.test(to)) {
    throw new WorkspaceError("The recipients must stand on one line.");
  }
  const subject = args.subject || args.title || "Draft from Zundra";
  const message = [
    ...(to ? [`To: ${to}`] : []),
    `Subject: =?UTF-8?B?${Buffer.from(subject).toString("base64")}?=`,
    'Content-Type: text/plain; charset="UTF-8"',
    "",
    content,
  ].join("\r\n");
  const raw = Buffer.from(message).toString("base64url");
  const draft = await api.ask(
    "gmail",
    "/gmail/v1/users/me/drafts",
    "Failed to create Gmail draft.",
    {
      json: { message: { raw } },
    },
  );
  return {
    item: {
      kind: "gmail_draft",
      id: textOf(draft.id),
      title: subject,
      url: draftsPage,
      subtitle: `Gmail Draft${to ? ` · To: ${to}` : ""}`,
      snippet: content.slice(0, snippetLength),
      items: undefined,
    },
    words: `Created Gmail Draft "${subject}". Open Gmail Drafts to review and send.`,
  };
}

const scopes = (name: string) => [`https://www.googleapis.com/auth/${name}`];

const actions: Readonly<Record<string, Action>> = {
  ...driveActions,
  calendar_list: { scopes: scopes("calendar.events"), run: listEvents },
  calendar_create: { scopes: scopes("calendar.events"), run: createEvent },
  tasks_list: { scopes: scopes("tasks"), run: listTasks },
  tasks_create: { scopes: scopes("tasks"), run: createTask },
  gmail_draft: { scopes: scopes("gmail.compose"), run: draftMail },
};

/** Does one thing in the user's own Google documents, mail, calendar or tasks. */
export const googleWorkspace: ToolHandler = async (call) => {
  call.useProvider("gemini");
  const name = requiredText(call.args.action, "Workspace action").trim();
  const { getGoogleAccessToken } = call.options;
  if (!getGoogleAccessToken) {
    return failure("Google account integration is unavailable in this environment.");
  }
  const action = Object.hasOwn(actions, name) ? actions[name] : undefined;
  if (!action) return failure("Unsupported Google Workspace action.");
  call.progress(`Authorizing Google Workspace (${name})...`);
  const token = await getGoogleAccessToken(action.scopes);
  call.checkActive();
  if (!token) {
    return failure(
      "Google Workspace authorization was not granted or the user is not signed in with Google.",
    );
  }
  const api = new WorkspaceApi(token, call);
  try {
    const { item, words } = await action.run(api, readArguments(call.args));
    return answer(call, { action: name, ...item }, words);
  } catch (error) {
    call.checkActive();
    if (error instanceof WorkspaceError) return failure(error.message);
    throw error;
  }
};

function answer(call: ToolCall, workspaceItem: WorkspaceItem, words: string) {
  const payload = { source: "gemini", billing: "Google Account", workspaceItem };
  call.publish(payload);
  return { content: [text(words)], structuredContent: payload, isError: false };
}
