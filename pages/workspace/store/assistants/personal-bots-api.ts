import type {
  AssistantActionReview,
  AssistantBriefing,
  AssistantCheckLog,
  AssistantDuty,
  AssistantMemory,
  PersonalBot,
  PersonalBotSettings,
} from "@zundra/protocol/records/assistants";

/** Something that an assistant is to remember. */
export interface MemoryNote {
  id?: string;
  /** "fact" where there is none. */
  kind?: string;
  summary: string;
  details?: string;
  importance?: number;
  sourceChatId?: string;
  sourceTurnId?: string;
  /** The assistant puts it into words of its own. */
  distill?: boolean;
}

/** A picture, in base64. */
export interface AssistantPhoto {
  mime: string;
  data: string;
}

/** The account's assistants, which live at the cloud service alone. */
export interface PersonalBotsApi {
  list: (options?: { includeArchived?: boolean }) => Promise<PersonalBot[]>;
  /** The list as this computer keeps it. */
  cachedList: () => Promise<PersonalBot[] | undefined>;
  /** The one that each account has. `restore`: it is active again, if it was archived. */
  chief: (options?: { restore?: boolean }) => Promise<PersonalBot>;
  /** Without an existing assistant a new one, and one alone for a `key`. */
  save: (
    settings: PersonalBotSettings,
    existing?: Pick<PersonalBot, "id" | "updatedAt">,
    key?: string,
  ) => Promise<PersonalBot>;
  /** For good, with its conversation. */
  remove: (id: string) => Promise<{ deleted?: boolean }>;
  clearConversation: (id: string) => Promise<unknown>;

  duties: (id: string) => Promise<AssistantDuty[]>;
  changeDuty: (
    id: string,
    dutyId: string,
    kind: string,
    action: "pause" | "resume" | "delete",
  ) => Promise<unknown>;
  memories: (id: string) => Promise<AssistantMemory[]>;
  saveMemory: (id: string, note: MemoryNote) => Promise<{ added: number; skipped: number }>;
  forgetMemory: (id: string, memoryId: string, scope?: string) => Promise<unknown>;
  briefings: (id: string) => Promise<AssistantBriefing[]>;
  history: (id: string) => Promise<AssistantCheckLog>;
  run: (id: string, runId: string) => Promise<{ runChatId?: string }>;
  review: (id: string, actionId: string) => Promise<AssistantActionReview>;
  /** "answer" may give the token with which "execute" is allowed; "revise" gives the new review. */
  action: (id: string, verb: "answer" | "execute" | "revise", record: object) => Promise<unknown>;

  avatar: (id: string) => Promise<AssistantPhoto>;
  saveAvatar: (id: string, data: string) => Promise<AssistantPhoto>;
  generateAvatar: (id: string, prompt: string) => Promise<AssistantPhoto>;
  contactCard: (id: string) => Promise<{ vcard: string; name: string }>;
  welcomeContact: (id: string) => Promise<unknown>;
  googleContact: (id: string) => Promise<unknown>;

  /** The address to which mail for the assistants goes, or whether one can still be had. */
  inboxHandle: (
    handle?: string,
  ) => Promise<{ address?: string; handle?: string; available?: boolean }>;
  claimInbox: (id: string, handle: string) => Promise<{ address: string }>;
  inbox: (id: string, senders: readonly string[], intent: string) => Promise<unknown>;
  calendarInfo: (id: string) => Promise<{ available: boolean }>;
  /** `rotate`: a new address, and the old one ends. */
  calendarFeed: (id: string, rotate: boolean) => Promise<{ url: string }>;
  /** Gives Google's page on which the user agrees. */
  gmail: (
    id: string,
    intent: string,
    allowSend: boolean,
    allowCalendar?: boolean,
  ) => Promise<{ url: string }>;
  gmailStatus: (id: string) => Promise<{ connected: boolean }>;
  /** Pairing gives the code that the user sends to the assistant there. */
  connector: (
    id: string,
    channel: string,
    body:
      { action: "configure"; credentials: Readonly<Record<string, string>> } | { action: "pair" },
  ) => Promise<{ code?: string }>;

  mounts: () => Promise<unknown>;
  templates: () => Promise<unknown>;
  importTemplate: (template: unknown) => Promise<unknown>;
  handoff: (id: string, handoffId: string | undefined, body: unknown) => Promise<unknown>;
  trigger: (id: string, body: unknown) => Promise<unknown>;
  delegate: (id: string, targetId: string, task: string) => Promise<unknown>;
  voice: (id: string) => Promise<unknown>;
}
