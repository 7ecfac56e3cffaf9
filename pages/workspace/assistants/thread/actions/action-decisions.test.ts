import type { AssistantActionReview } from "@zundra/protocol/records/assistants";
import { expect, test, vi } from "vitest";
import type { PersonalBotsApi } from "../../../store/assistants/personal-bots-api.ts";
import { decideAction, reviseAction } from "./action-decisions.ts";

type Ask = PersonalBotsApi["action"];

const review: AssistantActionReview = {
  id: "a",
  runId: "r",
  action: "gmail.send",
  payloadSha256: "sum",
  payload: { threadId: "t", subject: "Visit", recipient: "maja@example.com", body: "Hello" },
  status: "pending",
  expiresAt: Infinity,
  executable: true,
  live: false,
};
const read = { id: "a", runId: "r", action: "gmail.send", payloadSha256: "sum" };

test.each([
  ["approve", false, ["answer", "execute"]],
  ["approve", true, ["answer"]],
  ["decline", false, ["answer"]],
] as const)(
  "to %s an action that is live: %s asks the service to %j",
  async (decision, live, verbs) => {
    const action = vi.fn<Ask>(async () => ({ token: "leave" }));
    await decideAction({ action }, "bot", { ...review, live }, decision);
    expect(action.mock.calls.map(([, verb]) => verb)).toEqual(verbs);
    expect(action).toHaveBeenCalledWith("bot", "answer", { ...read, decision });
    if (verbs.length < 2) return;
    const { payload } = review;
    expect(action).toHaveBeenLastCalledWith("bot", "execute", {
      ...read,
      decision,
      token: "leave",
      payload,
    });
  },
);

test("an approval that carries nothing out is no success", async () => {
  const deciding = decideAction({ action: async () => ({}) }, "bot", review, "approve");
  await expect(deciding).rejects.toThrow("not carried");
});

test("a revision keeps what was changed elsewhere meanwhile", async () => {
  const action = vi.fn<Ask>(async () => ({}));
  const now = { ...review, payload: { ...review.payload, subject: "Visit on Tuesday" } };
  await reviseAction({ action }, "bot", now, { body: "Dear Maja" });
  expect(action).toHaveBeenCalledWith("bot", "revise", {
    ...read,
    payload: { ...now.payload, body: "Dear Maja" },
  });
});
