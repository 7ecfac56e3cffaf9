import { isRecord } from "@zundra/protocol/values";
import { answerJson, startLoopbackService } from "./loopback-service.ts";

/** Google's services for one account: `answers` tells by the beginning of a path what they say. */
export const startGoogleWorkspace = (answers: Record<string, unknown> = {}) =>
  startLoopbackService(({ method, path, body }, response) => {
    const known = Object.entries(answers).find(([start]) => path.startsWith(start))?.[1];
    const isRefused = method === "POST" && path.startsWith("/calendar") && !isCalendarEvent(body);
    if (isRefused) answerJson(response, { error: "secret" }, 400);
    else if (known === undefined) answerJson(response, { error: "secret" }, 500);
    else if (typeof known === "string") response.end(known);
    else answerJson(response, known);
  });

const moment = /^\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d(?:\.\d+)?(Z|[+-]\d\d:\d\d)?$/;

function startOf(time: unknown): number {
  const { date, dateTime, timeZone } = isRecord(time) ? time : {};
  if (typeof date === "string") return dateTime === undefined ? Date.parse(date) : Number.NaN;
  const [text = "", zone] = moment.exec(String(dateTime)) ?? [];
  return zone || timeZone ? Date.parse(text) : Number.NaN;
}

/** Whether the calendar takes an event: one with both its ends, in their order, and in a time zone. */
function isCalendarEvent(body: unknown): boolean {
  const { start, end } = isRecord(body) ? body : {};
  const isAlike = isRecord(start) && isRecord(end) && "date" in start === "date" in end;
  return isAlike && startOf(start) < startOf(end);
}
