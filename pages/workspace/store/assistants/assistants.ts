import type { PersonalBot } from "@zundra/protocol/records/assistants";
import { keepUnchanged } from "../keep-unchanged.ts";
import { NewestRequest } from "../newest-request.ts";
import type { Records } from "../records/records.ts";
import type { StoredSettings } from "../settings/stored-settings.ts";
import type { WorkspaceApi } from "../workspace-api.ts";
import type { WorkspaceState } from "../workspace-state.ts";
import { ReadCounts } from "./read-counts.ts";
import type { PersonalBotsApi } from "./personal-bots-api.ts";

interface AssistantsOptions {
  api: WorkspaceApi | undefined;
  state: WorkspaceState;
  stored: StoredSettings;
  records: Pick<Records, "warmChats">;
}

export interface LoadedAssistants {
  bots: PersonalBot[];
  /** False when none of them is active, and not even the chief of staff could be brought back. */
  restored: boolean;
}

const isActive = ({ status }: PersonalBot): boolean => status !== "archived";

/** The active ones, and the archived ones. */
export const byState = (bots: readonly PersonalBot[]): [PersonalBot[], PersonalBot[]] => [
  bots.filter(isActive),
  bots.filter((bot) => !isActive(bot)),
];

/** Whoever asks the service for an account's assistants asks this group; without a service there is none. */
export const personalBotsOf = (
  api: WorkspaceApi | undefined,
  uid: string,
): Partial<PersonalBotsApi> | undefined => api?.personalBotsForAccount?.(uid) ?? api?.personalBots;

/** The assistants of the account, archived ones too. */
export class Assistants {
  readonly #options: AssistantsOptions;
  readonly #reads = new NewestRequest();

  readonly readCounts: ReadCounts;

  constructor(options: AssistantsOptions) {
    this.#options = options;
    this.readCounts = new ReadCounts(options);
  }

  /** As they were last time. */
  readonly showKept = (bots: readonly PersonalBot[] | undefined): void => {
    const uid = this.#signedInUid;
    if (uid !== undefined && bots) this.#show(uid, bots);
  };

  /** Shows what this computer keeps, if it keeps any, until the newest have come. Never rejects. */
  readonly refreshPersonalBots = async ({ preferCache = false } = {}): Promise<void> => {
    const uid = this.#signedInUid;
    const group = uid === undefined ? undefined : personalBotsOf(this.#options.api, uid);
    if (uid === undefined || !group) return;
    const isWanted = this.#begin();
    if (preferCache) {
      const kept = await group.cachedList?.().catch(() => undefined);
      if (!isWanted()) return;
      if (kept) this.#show(uid, kept);
    }
    const loaded = await this.fetchPersonalBotsNetwork(uid).catch(() => undefined);
    if (!isWanted()) return;
    if (loaded) this.#show(uid, loaded.bots, !loaded.restored);
    else this.#commit({ uid, hasFailed: true });
  };

  /** Null without a service; rejects when the list can't be read. */
  readonly fetchPersonalBotsNetwork = async (uid: string): Promise<LoadedAssistants | null> => {
    const group = personalBotsOf(this.#options.api, uid);
    if (!group?.list) return null;
    const bots = await group.list({ includeArchived: true });
    if (bots.some(isActive)) return { bots, restored: true };
    try {
      const chief = await group.chief?.({ restore: true });
      if (!chief) return { bots, restored: false };
      const isListed = bots.some(({ id }) => id === chief.id);
      const restored = isListed
        ? bots.map((bot) => (bot.id === chief.id ? chief : bot))
        : [chief, ...bots];
      return { bots: restored, restored: true };
    } catch {
      return { bots, restored: false };
    }
  };

  /** Takes over what a view has loaded or changed. */
  readonly setPersonalBots = (uid: string, bots: readonly PersonalBot[]): void => {
    if (uid !== this.#signedInUid) return;
    this.#reads.overtake();
    this.#commit({ uid, bots });
  };

  /** Shows a new or changed assistant before the service has confirmed it. */
  readonly upsert = (bot: PersonalBot): void => {
    const { personalBots, personalBotsUid } = this.#options.state.getSnapshot();
    const isKnown = (group: readonly PersonalBot[]) => group.some(({ id }) => id === bot.id);
    const put = (group: readonly PersonalBot[]) =>
      group.map((one) => (one.id === bot.id ? bot : one));
    const [active, archived] = byState(personalBots);
    const others = (group: readonly PersonalBot[]) => group.filter(({ id }) => id !== bot.id);
    const now = isActive(bot)
      ? [...(isKnown(active) ? put(active) : [...active, bot]), ...others(archived)]
      : [...others(active), ...(isKnown(archived) ? put(archived) : [bot, ...archived])];
    if (personalBotsUid !== null) this.setPersonalBots(personalBotsUid, now);
  };

  readonly remove = (botId: string): void => {
    const { personalBots, personalBotsUid } = this.#options.state.getSnapshot();
    const now = personalBots.filter(({ id }) => id !== botId);
    if (personalBotsUid !== null) this.setPersonalBots(personalBotsUid, now);
  };

  /** An assistant that was deleted on another device takes its conversation along. */
  readonly chatDeleted = (chatId: string): void => {
    const { personalBots } = this.#options.state.getSnapshot();
    if (personalBots.some(({ primaryChatId }) => primaryChatId === chatId)) {
      void this.refreshPersonalBots();
    }
  };

  forgetAccount(): void {
    this.#reads.overtake();
    this.readCounts.forgetAccount();
  }

  get #signedInUid(): string | undefined {
    const { identity } = this.#options.state.getSnapshot();
    return identity.status === "signed-in" ? identity.user?.uid : undefined;
  }

  #begin(): () => boolean {
    const isSameAccount = this.#options.state.noteAccount();
    const isNewest = this.#reads.begin();
    return () => isNewest() && isSameAccount();
  }

  #show(uid: string, bots: readonly PersonalBot[], hasChiefFailed = false): void {
    this.#commit({ uid, bots, hasChiefFailed });
    const conversations = bots.filter(isActive).map(({ primaryChatId }) => primaryChatId);
    const { records, state } = this.#options;
    // Then everybody sees what was said last.
    void records.warmChats(conversations).then(() => state.commit({}));
  }

  #commit(news: {
    uid: string;
    bots?: readonly PersonalBot[];
    hasFailed?: boolean;
    hasChiefFailed?: boolean;
  }): void {
    const { state } = this.#options;
    const before = state.getSnapshot();
    const { uid, bots = before.personalBots, hasFailed = false } = news;
    const now = {
      personalBots: keepUnchanged(before.personalBots, bots),
      personalBotsLoaded: true,
      personalBotsUid: uid,
      personalBotsFailed: hasFailed,
      personalBotsChiefFailed: news.hasChiefFailed ?? before.personalBotsChiefFailed,
    };
    const fields = Object.keys(now) as (keyof typeof now)[];
    if (fields.some((field) => now[field] !== before[field])) state.commit(now);
  }
}
