import { errorMarker } from "@zundra/protocol/error-markers";
import { ifKnown, orElse } from "@zundra/protocol/page-api/arguments";
import { permissionSchema } from "@zundra/protocol/records/choices";
import { record } from "@zundra/protocol/records/record";
import {
  type ScheduledTask,
  scheduledTaskSchema,
  schedulePromptInfoSchema,
} from "@zundra/protocol/records/schedules";
import { effortSchema } from "@zundra/protocol/schemas";
import * as z from "zod/mini";
import type { WorkspaceApi } from "../../workspace/store/workspace-api.ts";
import { createDebouncedTask } from "../debounced-task.ts";
import type { FacadeContext } from "../facade-context.ts";
import { listOf, readAnswer } from "../read-answer.ts";

const { lastStatus, promptInfo, runs } = scheduledTaskSchema.shape;

/** A task that runs is shown, whatever else a newer service says of it. */
const taskSchema = z.extend(scheduledTaskSchema, {
  effort: orElse(effortSchema, "auto"),
  permission: orElse(permissionSchema, "ask"),
  lastStatus: ifKnown(lastStatus),
  promptInfo: ifKnown(promptInfo),
  runs: ifKnown(runs),
});
const tasksSchema = listOf(taskSchema);
const preparedSchema = record({
  prompt: z.string(),
  info: schedulePromptInfoSchema,
  draftId: z.string(),
});

const path = "/v1/schedules";
const pathOf = (scheduleId: string) => `${path}/${encodeURIComponent(scheduleId)}`;

/** Several changes come together. In milliseconds. */
const newsPause = 250;

/** Times without a zone are meant as this computer's clock shows them. */
const timezone = () => new Intl.DateTimeFormat().resolvedOptions().timeZone;

/** Prompts that the service sends into chats at their time. */
export function schedulesGroup(context: FacadeContext): Pick<WorkspaceApi, "schedules"> {
  const { account, request, emit, onAccount } = context;

  const ask = async (asked: string, method: string, body: object): Promise<ScheduledTask> =>
    readAnswer(taskSchema, await request(asked, method, body));
  const create = async (chatId: string, input: object) => {
    await account().client.outbox.ensureCreated(chatId);
    return ask(path, "POST", { chatId, input: { ...input, timezone: timezone() } });
  };

  onAccount((from) => {
    const news = createDebouncedTask(
      async () => {
        const tasks = readAnswer(tasksSchema, await from.client.request(path));
        if (from.isCurrent()) emit({ type: "schedules-updated", tasks });
      },
      { delay: newsPause },
    );
    from.client.onChange(({ type }) => {
      if (type === "workspace" || type === "reconnected") news.schedule();
    });
    from.onEnd(() => news.dispose());
  });

  return {
    schedules: {
      async preparePrompt(chatId, input) {
        if (chatId) {
          const answer = await request(`${path}/prepare-prompt`, "POST", { chatId, input });
          return readAnswer(preparedSchema, answer);
        }
        // The service writes for a chat; a new one is sent the user's own words.
        const info = { source: "original", reason: "no-source" } as const;
        return { prompt: input.instruction, info, draftId: crypto.randomUUID() };
      },
      list: async (chatId) =>
        readAnswer(
          tasksSchema,
          await request(chatId ? `${path}?chatId=${encodeURIComponent(chatId)}` : path),
        ),
      create,
      async createText(chatId, raw, submissionId) {
        try {
          return await create(chatId, { raw, ...(submissionId && { submissionId }) });
        } catch (error) {
          // Nobody found a time in the words, so that the user is shown the form.
          if ((error as { status?: unknown }).status !== 400) throw error;
          throw new Error(errorMarker("schedule-parse"), { cause: error });
        }
      },
      update: (id, input) =>
        ask(pathOf(id), "PATCH", { input: { ...input, timezone: timezone() } }),
      setEnabled: (id, enabled) =>
        ask(pathOf(id), "POST", { action: enabled ? "resume" : "pause" }),
      runNow: (id) => ask(pathOf(id), "POST", { action: "run" }),
      delete: async (id) => (await request(pathOf(id), "DELETE")) === true,
    },
  };
}
