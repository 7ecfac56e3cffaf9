import type {
  AssistantBriefing,
  AssistantCheckLog,
  AssistantDuty,
  AssistantMemory,
  PersonalBot,
  PersonalBotSettings,
} from "@zundra/protocol/records/assistants";
import type { Account } from "../accounts/account.ts";
import { sha256 } from "../files/blob-store.ts";
import { Refusal, WrongRequest } from "../transport/refusal.ts";
import { AssistantActions } from "./assistant-actions.ts";

/** Everything that belongs to one assistant. Tests write here what it does in the background. */
export interface Assistant {
  bot: PersonalBot;
  duties: AssistantDuty[];
  memories: AssistantMemory[];
  briefings: AssistantBriefing[];
  checks: AssistantCheckLog;
  actions: AssistantActions;
  /** In base64. */
  photo?: string;
  /** The last part of its calendar's address. */
  feed?: string;
  /** What the user's mail at Google is read with. */
  mail?: object;
}

const chiefRole = "chief-of-staff";

/** An account's assistants. Each has a chat among the account's others. */
export class Assistants {
  readonly #assistants = new Map<string, Assistant>();
  readonly #account: Account;

  constructor(account: Account) {
    this.#account = account;
  }

  list(includeArchived = false): PersonalBot[] {
    const bots = [...this.#assistants.values()].map(({ bot }) => bot);
    return bots.filter(({ status }) => includeArchived || status === "active");
  }

  get(id: string): Assistant {
    const assistant = this.#assistants.get(id);
    if (!assistant) throw new Refusal(404, "bot_not_found");
    return assistant;
  }

  add(
    settings: PersonalBotSettings,
    digits = sha256(Buffer.from(crypto.randomUUID())),
  ): PersonalBot {
    const number = digits.slice(0, 32);
    const { slug = number, name = "Assistant" } = settings;
    if (this.list(true).some((bot) => bot.slug === slug)) throw new Refusal(409, "bot_slug_taken");
    const bot: PersonalBot = {
      id: `bot_${number}`,
      slug,
      name,
      status: "active",
      roleKind: "specialist",
      avatar: "ada",
      soulMarkdown: "",
      defaultAgent: "zundra",
      defaultEffort: "high",
      budgetPolicy: { maxStage2RunsPerHour: 12, maxDailyCredits: 100 },
      ...settings,
      primaryChatId: `botchat_${number}`,
      updatedAt: this.#account.time.text(),
    };
    this.#assistants.set(bot.id, {
      bot,
      duties: [],
      memories: [],
      briefings: [],
      checks: { events: [], runs: [], unchangedChecks: 0 },
      actions: new AssistantActions(this.#account, bot),
    });
    this.#account.chats.add({ id: bot.primaryChatId, title: name });
    return bot;
  }

  /** The one that is there from the beginning: made at first use, with an id that anyone can work out. */
  chief(restore = false): PersonalBot {
    const digits = sha256(Buffer.from(`${this.#account.uid}\nbuiltin-chief-v1`));
    const known = this.#assistants.get(`bot_${digits.slice(0, 32)}`);
    if (!known) return this.add({ name: "Chief of staff", roleKind: chiefRole }, digits);
    return restore ? this.#change(known, { status: "active" }) : known.bot;
  }

  save(id: string, settings: PersonalBotSettings, expectedUpdatedAt: string): PersonalBot {
    const assistant = this.get(id);
    if (assistant.bot.updatedAt !== expectedUpdatedAt) throw new Refusal(409, "revision_conflict");
    return this.#change(assistant, settings);
  }

  /** Its chat goes too. */
  delete(id: string): { deleted: boolean } {
    const { bot } = this.get(id);
    if (bot.roleKind === chiefRole) throw new WrongRequest("the chief of staff stays");
    this.#assistants.delete(id);
    this.#account.chats.remove(bot.primaryChatId);
    return { deleted: true };
  }

  /** What an assistant has or does is another thing now. */
  changed(): void {
    this.#account.pages.changed();
  }

  #change({ bot }: Assistant, settings: PersonalBotSettings): PersonalBot {
    Object.assign(bot, settings, { updatedAt: this.#account.time.later(bot.updatedAt) });
    this.changed();
    return bot;
  }
}
