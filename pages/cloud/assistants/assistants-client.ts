import {
  assistantActionReviewSchema,
  assistantBriefingSchema,
  assistantCheckLogSchema,
  assistantDutySchema,
  assistantMemorySchema,
  type PersonalBot,
  personalBotSchema,
} from "@zundra/protocol/records/assistants";
import { isRecord } from "@zundra/protocol/values";
import type * as z from "zod/mini";
import type { PersonalBotsApi } from "../../workspace/store/assistants/personal-bots-api.ts";
import { sha256 } from "../cache/database.ts";
import type { WorkspaceSessionClient } from "../session/session-client.ts";
import { listOf, readAnswer } from "../read-answer.ts";

/** Whose assistants they are. What is asked for one account never changes what is kept of the next. */
export interface AssistantsAccount {
  uid: string;
  request: WorkspaceSessionClient["request"];
  /** The chief of staff is there again. */
  restored?: (chief: PersonalBot) => Promise<void>;
  /** The list that this computer keeps. What fails here fails nothing else. */
  cache: {
    read: () => Promise<PersonalBot[] | undefined>;
    write: (list: PersonalBot[]) => Promise<void>;
    upsert: (assistant: PersonalBot) => Promise<void>;
    remove: (assistantId: string) => Promise<void>;
  };
}

const path = "/v1/bots";
const encode = encodeURIComponent;
const longestSummary = 1000;
const longestDetails = 8000;

const of = (assistantId: string, place = "") => `${path}/${encode(assistantId)}${place}`;
const quietly = (work: Promise<void>) => work.catch(() => undefined);

/** The list that an answer has by this name. */
const listIn = <Item extends z.ZodMiniType>(answer: unknown, name: string, schema: Item) =>
  readAnswer(listOf(schema), isRecord(answer) ? answer[name] : undefined);

async function keep({ cache }: AssistantsAccount, answer: unknown): Promise<PersonalBot> {
  const assistant = readAnswer(personalBotSchema, answer);
  await quietly(cache.upsert(assistant));
  return assistant;
}

/** Where the service can't bring the chief of staff back, its own record can be made active again. */
async function reactivateChief({ uid, request }: AssistantsAccount): Promise<unknown> {
  const id = `bot_${(await sha256(`${uid}\nbuiltin-chief-v1`)).slice(0, 32)}`;
  const answer = await request(of(id)).catch(() => undefined);
  const { data: chief } = personalBotSchema.safeParse(answer);
  if (chief?.roleKind !== "chief-of-staff") return undefined;
  if (chief.status === "active") return chief;
  const change = { settings: { status: "active" }, expectedUpdatedAt: chief.updatedAt };
  return request(of(id), "PATCH", change);
}

/** `account` fails where nobody may ask. */
export function createBotsClient(account: () => AssistantsAccount): PersonalBotsApi {
  const request = async <Answer>(
    asked: string,
    method = "GET",
    body?: unknown,
    key?: string,
  ): Promise<Answer> => (await account().request(asked, method, body, key)) as Answer;
  const post = <Answer>(asked: string, body?: unknown, key?: string) =>
    request<Answer>(asked, "POST", body, key);
  const field = async (asked: string, name: string) =>
    (await request<Record<string, unknown>>(asked))[name];

  return {
    async list({ includeArchived = false } = {}) {
      const from = account();
      const answer = await from.request(includeArchived ? `${path}?includeArchived=true` : path);
      const list = listIn(answer, "bots", personalBotSchema);
      // What is kept is the whole list.
      if (includeArchived) await quietly(from.cache.write(list));
      return list;
    },
    cachedList: async () => account().cache.read(),
    async chief(options = {}) {
      const from = account();
      let answer: unknown;
      try {
        answer = await from.request(`${path}/chief`, "POST", options);
      } catch (error) {
        answer = options.restore && (await reactivateChief(from));
        if (!answer) throw error;
      }
      const chief = await keep(from, answer);
      if (options.restore && from.restored) await quietly(from.restored(chief));
      return chief;
    },
    async save(settings, existing, key = crypto.randomUUID()) {
      const from = account();
      const answer = existing
        ? from.request(of(existing.id), "PATCH", {
            settings,
            expectedUpdatedAt: existing.updatedAt,
          })
        : from.request(path, "POST", settings, key);
      return keep(from, await answer);
    },
    async remove(id) {
      const from = account();
      const answer = await from.request(of(id, "?permanent=true"), "DELETE");
      const deleted = isRecord(answer) && answer.deleted === true;
      if (deleted) await quietly(from.cache.remove(id));
      return { deleted };
    },
    clearConversation: (id) => request(of(id, "/conversation"), "DELETE"),

    duties: async (id) => listIn(await request(of(id, "/duties")), "duties", assistantDutySchema),
    changeDuty: (id, dutyId, kind, action) =>
      post(of(id, `/duties/${encode(dutyId)}`), { kind, action }),
    memories: async (id) =>
      listIn(await request(of(id, "/memory")), "memories", assistantMemorySchema),
    saveMemory(id, note) {
      const { distill, summary, details = "", kind = "fact", importance = 4, ...given } = note;
      const saved = {
        id: `mem_${crypto.randomUUID().replaceAll("-", "").slice(0, 24)}`,
        ...given,
        kind,
        importance,
        summary: summary.trim().slice(0, longestSummary),
        details: details.trim().slice(0, longestDetails),
        createdAt: new Date().toISOString(),
      };
      return post(of(id, "/memory/append"), { ...(distill && { distill }), notes: [saved] });
    },
    forgetMemory: (id, memoryId, scope) =>
      request(
        of(id, `/memory/${encode(memoryId)}${scope ? `?scope=${encode(scope)}` : ""}`),
        "DELETE",
      ),
    briefings: async (id) =>
      listIn(await request(of(id, "/briefings")), "briefings", assistantBriefingSchema),
    history: async (id) => readAnswer(assistantCheckLogSchema, await request(of(id, "/runs"))),
    run: (id, runId) => request(of(id, `/runs/${encode(runId)}`)),
    review: async (id, actionId) =>
      readAnswer(
        assistantActionReviewSchema,
        await request(of(id, `/actions/${encode(actionId)}`)),
      ),
    action: (id, verb, record) => post(of(id, `/actions/${verb}`), record),

    avatar: (id) => request(of(id, "/contact/avatar")),
    saveAvatar: (id, data) => request(of(id, "/contact/avatar"), "PUT", { data }),
    generateAvatar: (id, prompt) => post(of(id, "/contact/generate"), { prompt }),
    contactCard: (id) => request(of(id, "/contact/vcard")),
    welcomeContact: (id) => post(of(id, "/contact/welcome"), {}),
    googleContact: (id) => post(of(id, "/contact/google"), {}),

    inboxHandle: (handle) =>
      request(`${path}/inbox-handle${handle ? `?handle=${encode(handle)}` : ""}`),
    claimInbox: (botId, handle) => post(`${path}/inbox-handle`, { botId, handle }),
    inbox: (id, senders, intent) => post(of(id, "/inbox"), { senders, intent }),
    calendarInfo: (id) => request(of(id, "/calendar")),
    calendarFeed: (id, rotate) => post(of(id, "/calendar/feed"), { rotate }),
    gmail: (id, intent, allowSend, allowCalendar = false) =>
      post(of(id, "/gmail"), { intent, allowSend, allowCalendar }),
    gmailStatus: (id) => request(of(id, "/gmail")),
    connector: (id, channel, body) => post(of(id, `/connectors/${encode(channel)}`), body),

    mounts: () => field(`${path}/mounts`, "mounts"),
    templates: () => field(`${path}/templates`, "templates"),
    importTemplate: (template) => post(`${path}/templates/import`, template),
    handoff: (id, handoffId, body) =>
      post(of(id, handoffId ? `/handoffs/${encode(handoffId)}` : "/handoffs"), body),
    trigger: (id, body) => post(of(id, "/triggers"), body),
    delegate: (id, targetBotId, task) =>
      post(of(id, "/delegate_to_bot"), { targetBotId, task }, crypto.randomUUID()),
    voice: (id) => post(of(id, "/voice-ticket")),
  };
}
