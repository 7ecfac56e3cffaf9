import { type GoalState, goalStateSchema } from "@zundra/protocol/records/goals";
import { sessionDocument } from "@zundra/protocol/session";
import type { WorkspaceApi } from "../../workspace/store/workspace-api.ts";
import type { FacadeContext } from "../facade-context.ts";
import { readAnswer } from "../read-answer.ts";

const pathOf = (chatId: string) => `/v1/sessions/${encodeURIComponent(chatId)}/goal`;

/** What chats of the cloud work towards, turn after turn. */
export function goalsGroup(context: FacadeContext): Pick<WorkspaceApi, "goals"> {
  const { account, request, present, emit, onAccount } = context;
  /** Of the chat whose goal the page has asked for last; the others are read when they are opened. */
  let shown: { chatId: string; goal: GoalState | null } | undefined;

  const take = (chatId: string, answer: unknown): GoalState | null => {
    const goal = answer ? readAnswer(goalStateSchema, answer) : null;
    shown = { chatId, goal };
    return goal;
  };
  const act = (action: "pause" | "resume" | "stop") => async (chatId: string) =>
    take(chatId, await request(pathOf(chatId), "POST", { action }));

  onAccount((from) => {
    const readAgain = async () => {
      const before = shown;
      if (!before) return;
      const { chatId } = before;
      const answer = await from.client.request(pathOf(chatId));
      if (!from.isCurrent() || shown !== before) return;
      if (JSON.stringify(answer ?? null) === JSON.stringify(before.goal)) return;
      emit({ type: "goal-updated", chatId, goal: take(chatId, answer) });
    };
    from.client.onChange(({ type }) => {
      // What can't be read now is read with the next change.
      if (type === "workspace" || type === "reconnected") readAgain().catch(() => undefined);
    });
    from.onEnd(() => (shown = undefined));
  });

  return {
    goals: {
      async get(chatId) {
        const isNew = await account().client.outbox.isOnlyHere(chatId);
        return take(chatId, isNew ? null : await request(pathOf(chatId)));
      },
      async start(chatId, input) {
        const from = account();
        await from.client.outbox.ensureCreated(chatId);
        const answer = (await request(pathOf(chatId), "POST", input)) as Record<string, unknown>;
        const document = await from.client.documents.accept(
          readAnswer(sessionDocument, answer.chat),
        );
        return { chat: await present(document), goal: take(chatId, answer.goal)! };
      },
      pause: act("pause"),
      resume: act("resume"),
      stop: act("stop"),
      async dismiss(chatId) {
        const isGone = await request(pathOf(chatId), "DELETE");
        take(chatId, null);
        return isGone === true;
      },
    },
  };
}
