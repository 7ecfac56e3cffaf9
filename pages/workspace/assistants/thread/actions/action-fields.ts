import type { Translate } from "@zundra/localization/strings";
import type { AssistantActionReview } from "@zundra/protocol/records/assistants";
import { isRecord } from "@zundra/protocol/values";
import { formatTurnTime } from "../../../kit/time/turn-time.ts";

/** Something that the user approves with an action. */
export interface ActionField {
  name: string;
  /** As the user reads it. */
  words: string;
  /** What can be written anew. A moment is an ISO time. */
  text?: string;
  isTime: boolean;
}

const written = ["recipient", "subject", "body", "text", "title", "path", "start", "end"];

const labels: Readonly<Record<string, string>> = {
  ...Object.fromEntries(written.map((name) => [name, `assistants.actionField.${name}`])),
  attachments: "export.attachments",
  attendees: "local.assistants.attendees",
  location: "local.assistants.location",
};

/** Of a field that nobody knows, its own name: "threadId" is "Thread id". */
export function fieldLabel(name: string, t: Translate): string {
  const known = Object.hasOwn(labels, name) ? labels[name] : undefined;
  const words = name.replace(/_|(?<=[a-z])(?=[A-Z])/g, " ").toLowerCase();
  return known ? t(known) : words.slice(0, 1).toUpperCase() + words.slice(1);
}

const isTime = (value: unknown): value is string =>
  typeof value === "string" && /^\d{4}-\d\d-\d\dT\d\d:\d\d[\d:.]*(?:Z|[+-]\d\d:?\d\d)$/.test(value);

/** Times as this computer's clock shows them, since the service gives them all in UTC. */
function wordsOf(value: unknown, t: Translate): string {
  if (Array.isArray(value)) return value.map((each) => wordsOf(each, t)).join("\n");
  if (isRecord(value)) {
    const fields = Object.entries(value);
    if (fields.length === 1) return wordsOf(fields[0]?.[1], t);
    return fields.map(([name, each]) => `${fieldLabel(name, t)}: ${wordsOf(each, t)}`).join(", ");
  }
  if (typeof value !== "string") return value === null ? "" : JSON.stringify(value);
  return (isTime(value) && formatTurnTime(value)?.full) || value;
}

/** All that an action will do, in its own order: who approves it approves nothing unseen. */
export const fieldsOf = (
  { payload }: Pick<AssistantActionReview, "payload">,
  t: Translate,
): ActionField[] =>
  Object.entries(payload)
    .map(([name, value]) => ({
      name,
      words: wordsOf(value, t),
      ...(written.includes(name) && typeof value === "string" && { text: value }),
      isTime: isTime(value),
    }))
    .filter(({ words, text }) => words !== "" || text !== undefined);

/** As fields for times take it. */
export const localTime = (time: string): string =>
  new Date(time).toLocaleString("sv-SE").slice(0, 16).replace(" ", "T");
