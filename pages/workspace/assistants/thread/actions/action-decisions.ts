import type { AssistantActionReview } from "@zundra/protocol/records/assistants";
import { isRecord } from "@zundra/protocol/values";
import type { PersonalBotsApi } from "../../../store/assistants/personal-bots-api.ts";
import type { ActionField } from "./action-fields.ts";

type Api = Partial<Pick<PersonalBotsApi, "action">> | undefined;
export type Decision = "approve" | "decline";

export const isOpenAction = ({ status, expiresAt }: AssistantActionReview): boolean =>
  status === "pending" && expiresAt > Date.now();

/** What the service says has become of it, by whomever it was decided. */
export const decisionOf = ({ status }: AssistantActionReview): Decision | undefined =>
  status === "executed" ? "approve" : status === "declined" ? "decline" : undefined;

/** Whether the service says otherwise than that it was decided so, and that nothing is left to do. */
export const contradicts = (decision: Decision, review: AssistantActionReview): boolean =>
  ["pending", "failed", "expired"].includes(review.status) ||
  (decisionOf(review) ?? decision) !== decision;

export const isEditable = (
  { live, editableFields = [] }: AssistantActionReview,
  { name, text }: ActionField,
): boolean => text !== undefined && (!live || editableFields.includes(name));

/** Names exactly what was read, so that nobody agrees to anything else. */
const reviewed = ({ id, runId, action, payloadSha256 }: AssistantActionReview) => ({
  id,
  runId,
  action,
  payloadSha256,
});

const ask = async (
  api: Api,
  botId: string,
  verb: "answer" | "execute" | "revise",
  body: object,
) => {
  if (!api?.action) throw new Error("Nobody can answer for this assistant.");
  return api.action(botId, verb, body);
};

/** Resolves when the action is carried out, or will never be; rejects when nobody can say so. */
export async function decideAction(
  api: Api,
  botId: string,
  review: AssistantActionReview,
  decision: Decision,
): Promise<void> {
  const record = { ...reviewed(review), decision };
  const answer = await ask(api, botId, "answer", record);
  // Some are carried out by the approval itself.
  if (decision === "decline" || review.live) return;
  const token = isRecord(answer) ? answer.token : undefined;
  if (!token) throw new Error("The action was approved, but not carried out.");
  await ask(api, botId, "execute", { ...record, token, payload: review.payload });
}

/** Only what the user has changed is laid over the action as it is now. */
export async function reviseAction(
  api: Api,
  botId: string,
  review: AssistantActionReview,
  edits: Readonly<Record<string, string>>,
): Promise<void> {
  const payload = { ...review.payload, ...edits };
  await ask(api, botId, "revise", { ...reviewed(review), payload });
}
