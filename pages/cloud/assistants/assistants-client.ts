import { sha256 } from "../cache/database.ts";
import type { WorkspaceSessionClient } from "../session/session-client.ts";
import type { PersonalBot, PersonalBotSettings } from "@zundra/protocol/records/assistants";

export interface AssistantsOptions {
  request: WorkspaceSessionClient["request"];
  /** The account's id, if there is one. */
  uid: () => string | undefined;
  /** The chief of staff is there again. */
  restored?: (assistant: PersonalBot) => Promise<void>;
  /** The list that this computer keeps. What fails here fails nothing else. */
  cache: {
    read?: () => Promise<PersonalBot[] | undefined>;
    write: (list: PersonalBot[]) => Promise<void>;
    upsert: (assistant: PersonalBot) => Promise<void>;
    remove: (assistantId: string) => Promise<void>;
  };
}

export interface MemoryNote {
  id?: string;
  kind?: string;
  summary: string;
  details?: string;
  importance?: number;
  sourceChatId?: string;
  sourceTurnId?: string;
  distill?: boolean;
}

const path = "/v1/bots";
const encode = encodeURIComponent;
const longestSummary = 1000;
const longestDetails = 8000;

const of = (assistantId: string, place = "") => `${path}/${encode(assistantId)}${place}`;
const quietly = (work: Promise<void>) => work.catch(() => undefined);

/** The account's assistants, which live at the service alone. */
export function createBotsClient({ request, uid, restored, cache }: AssistantsOptions) {
  const get = (asked: string) => request(asked);
  const post = (asked: string, body?: unknown, key?: string) => request(asked, "POST", body, key);
  const field = async (asked: string, name: string) =>
    ((await get(asked)) as Record<string, unknown>)[name];

  const kept = async (assistant: PersonalBot): Promise<PersonalBot> => {
    await quietly(cache.upsert(assistant));
    return assistant;
  };

  /** Where the service can't bring the chief of staff back, its own record can be made active again. */
  const reactivateChief = async (owner: string): Promise<PersonalBot | undefined> => {
    const id = `bot_${(await sha256(`${owner}\nbuiltin-chief-v1`)).slice(0, 32)}`;
    const chief = (await get(of(id)).catch(() => undefined)) as PersonalBot | undefined;
    if (chief?.roleKind !== "chief-of-staff") return undefined;
    if (chief.status === "active") return chief;
    const change = { settings: { status: "active" }, expectedUpdatedAt: chief.updatedAt };
    return (await request(of(id), "PATCH", change)) as PersonalBot;
  };

  return {
    inboxHandle: (handle?: string) =>
      get(`${path}/inbox-handle${handle ? `?handle=${encode(handle)}` : ""}`),
    claimInbox: (botId: string, handle: string) => post(`${path}/inbox-handle`, { botId, handle }),
    duties: (id: string) => field(of(id, "/duties"), "duties"),
    changeDuty: (id: string, dutyId: string, kind: string, action: string) =>
      post(of(id, `/duties/${encode(dutyId)}`), { kind, action }),
    memories: (id: string) => field(of(id, "/memory"), "memories"),
    saveMemory(id: string, note: MemoryNote) {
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
    forgetMemory: (id: string, memoryId: string, scope?: string) =>
      request(
        of(id, `/memory/${encode(memoryId)}${scope ? `?scope=${encode(scope)}` : ""}`),
        "DELETE",
      ),
    clearConversation: (id: string) => request(of(id, "/conversation"), "DELETE"),
    calendarInfo: (id: string) => get(of(id, "/calendar")),
    calendarFeed: (id: string, rotate: boolean) => post(of(id, "/calendar/feed"), { rotate }),
    contactCard: (id: string) => get(of(id, "/contact/vcard")),
    avatar: (id: string) => get(of(id, "/contact/avatar")),
    saveAvatar: (id: string, data: string) => request(of(id, "/contact/avatar"), "PUT", { data }),
    generateAvatar: (id: string, prompt: string) => post(of(id, "/contact/generate"), { prompt }),
    welcomeContact: (id: string) => post(of(id, "/contact/welcome"), {}),
    googleContact: (id: string) => post(of(id, "/contact/google"), {}),
    mounts: () => field(`${path}/mounts`, "mounts"),
    async chief(options: { restore?: boolean } = {}): Promise<PersonalBot> {
      let chief: PersonalBot | undefined;
      try {
        chief = (await post(`${path}/chief`, options)) as PersonalBot;
      } catch (error) {
        const owner = uid();
        chief = options.restore && owner ? await reactivateChief(owner) : undefined;
        if (!chief) throw error;
      }
      if (options.restore) await restored?.(chief);
      return kept(chief);
    },
    history: (id: string) => get(of(id, "/runs")),
    run: (id: string, runId: string) => get(of(id, `/runs/${encode(runId)}`)),
    review: (id: string, actionId: string) => get(of(id, `/actions/${encode(actionId)}`)),
    action: (id: string, actionId: string, body: unknown) =>
      post(of(id, `/actions/${encode(actionId)}`), body),
    voice: (id: string) => post(of(id, "/voice-ticket")),
    templates: () => field(`${path}/templates`, "templates"),
    importTemplate: (body: unknown) => post(`${path}/templates/import`, body),
    handoff: (id: string, handoffId: string | undefined, body: unknown) =>
      post(of(id, handoffId ? `/handoffs/${encode(handoffId)}` : "/handoffs"), body),
    gmail: (id: string, intent: string, allowSend: boolean, allowCalendar = false) =>
      post(of(id, "/gmail"), { intent, allowSend, allowCalendar }),
    gmailStatus: (id: string) => get(of(id, "/gmail")),
    inbox: (id: string, senders: readonly string[], intent: string) =>
      post(of(id, "/inbox"), { senders, intent }),
    trigger: (id: string, body: unknown) => post(of(id, "/triggers"), body),
    connector: (id: string, connectorId: string, body: unknown) =>
      post(of(id, `/connectors/${encode(connectorId)}`), body),
    async list({ includeArchived = false } = {}): Promise<PersonalBot[]> {
      const asked = includeArchived ? `${path}?includeArchived=true` : path;
      const list = (await field(asked, "bots")) as PersonalBot[];
      // What is kept is the whole list.
      if (includeArchived) await quietly(cache.write(list));
      return list;
    },
    ...(cache.read && { cachedList: cache.read }),
    async remove(id: string) {
      const answer = (await request(of(id, "?permanent=true"), "DELETE")) as { deleted?: boolean };
      if (answer.deleted) await quietly(cache.remove(id));
      return answer;
    },
    async save(settings: PersonalBotSettings, existing?: Pick<PersonalBot, "id" | "updatedAt">) {
      const answer = existing
        ? request(of(existing.id), "PATCH", { settings, expectedUpdatedAt: existing.updatedAt })
        : post(path, settings, crypto.randomUUID());
      return kept((await answer) as PersonalBot);
    },
    delegate: (id: string, targetBotId: string, task: string) =>
      post(of(id, "/delegate_to_bot"), { targetBotId, task }, crypto.randomUUID()),
    briefings: (id: string) => field(of(id, "/briefings"), "briefings"),
  };
}
