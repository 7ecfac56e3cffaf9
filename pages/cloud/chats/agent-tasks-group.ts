import type { BillingSource } from "@zundra/protocol/schemas";
import { isRecord } from "@zundra/protocol/values";
import type { WorkspaceApi } from "../../workspace/store/workspace-api.ts";
import type { FacadeContext } from "../facade-context.ts";
import { mountOfChat } from "../projects/mount-of-chat.ts";

type Tasks = NonNullable<WorkspaceApi["agentTasks"]>;
type SideEvent = Parameters<Parameters<NonNullable<Tasks["onSideQuestionEvent"]>>[0]>[0];

const pathOf = (chatId: string) => `/v1/sessions/${encodeURIComponent(chatId)}`;

/** What agents do beside their turns: helpers, tasks in the background, questions in between. */
export function agentTasksGroup(context: FacadeContext): Pick<WorkspaceApi, "agentTasks"> {
  const { host, account, request, onDispose, onAccount } = context;
  const listeners = new Set<(event: SideEvent) => void>();
  /** By chat and question. */
  const asking = new Map<string, AbortController>();
  const stopAll = () => {
    for (const each of asking.values()) each.abort();
    asking.clear();
  };
  onAccount((from) => from.onEnd(stopAll));
  onDispose(() => listeners.clear());

  /** The program itself has the tasks of a chat that works in a folder here. */
  const ownTasks = async (chatId: string): Promise<Tasks | undefined> => {
    const { chat } = await account().client.documents.get(chatId);
    const isHere = chat.storageMode === "local" && (await mountOfChat(context, chatId));
    return isHere ? host.agentTasks : undefined;
  };
  const ask = (chatId: string, body: object) =>
    request(`${pathOf(chatId)}/agent-tasks`, "POST", body);

  return {
    agentTasks: {
      async action(chatId, workerId, action, message) {
        const own = await ownTasks(chatId);
        if (own?.action) return own.action(chatId, workerId, action, message);
        const text = message ? { message } : {};
        return ask(chatId, { operation: "worker", workerId, action, ...text });
      },
      async background(chatId, taskId, action) {
        const own = await ownTasks(chatId);
        if (own?.background) return own.background(chatId, taskId, action);
        return (await ask(chatId, { operation: "background", taskId, action })) as never;
      },
      async refresh(chatId) {
        const own = await ownTasks(chatId);
        if (own?.refresh) {
          await own.refresh(chatId);
          return;
        }
        await ask(chatId, { operation: "refresh" });
        // Whoever looks at the chat hears of what is new in it.
        await account()
          .client.documents.inspect(chatId)
          .catch(() => undefined);
      },
      async sideQuestion(chatId, question, history, sideQuestionId) {
        const key = `${chatId}:${sideQuestionId ?? "default"}`;
        const own = new AbortController();
        asking.get(key)?.abort();
        asking.set(key, own);
        const tell = (event: Record<string, unknown>) => {
          const told = { ...event, chatId, ...(sideQuestionId && { sideQuestionId }) } as SideEvent;
          for (const listener of listeners) listener(told);
        };
        try {
          const path = `${pathOf(chatId)}/side-question`;
          const body = { question, priorMessages: history ?? [] };
          const answer = await account().client.streamRequest(path, body, own.signal, tell);
          own.signal.throwIfAborted();
          return readAnswer(answer);
        } finally {
          if (asking.get(key) === own) asking.delete(key);
        }
      },
      async cancelSideQuestion(chatId, sideQuestionId) {
        const isMeant = (key: string) =>
          sideQuestionId ? key === `${chatId}:${sideQuestionId}` : key.startsWith(`${chatId}:`);
        for (const [key, each] of asking) if (isMeant(key)) each.abort();
      },
      onSideQuestionEvent(listener) {
        listeners.add(listener);
        return () => void listeners.delete(listener);
      },
    },
  };
}

const given = (value: unknown) => (typeof value === "string" ? value : undefined);

function readAnswer(answer: unknown) {
  const { text, thought, billingSource, model, title } = isRecord(answer) ? answer : {};
  const [thoughts, name] = [given(thought), given(title)];
  return {
    text: given(text) ?? "",
    ...(thoughts && { thought: thoughts }),
    billingSource: (given(billingSource) ?? "google-api") as BillingSource,
    model: given(model) ?? "",
    ...(name && { title: name }),
  };
}
