import { checkGeminiApiKey } from "@zundra/gateway/key-check";
import type { GeminiKey } from "../billing/gemini-key.ts";
import type { ProgramLife } from "../program-life.ts";
import { t } from "../texts.ts";
import type { Handlers } from "./register.ts";

export interface KeyOperationsOptions {
  key: GeminiKey;
  /** The user id of the account that is signed in. */
  account: () => string | undefined;
  life: ProgramLife;
  /** Ends all work that was begun with the key. */
  stopKeyUsers: () => Promise<void>;
  /** "accepted", "rejected", or why the key could not be checked. */
  check?: (key: string) => Promise<string>;
}

export function keyOperations(
  options: KeyOperationsOptions,
): Handlers<"key:status" | "key:set" | "key:clear"> {
  const { key, account, life, stopKeyUsers, check = checkGeminiApiKey } = options;

  const replaceKey = async (next: string, owner: string | undefined) => {
    const verdict = await check(next);
    if (verdict !== "accepted") return { saved: false, reason: verdict } as const;
    if (life.quitting || owner === undefined || account() !== owner) {
      throw new Error("The account changed while checking the key.");
    }
    const giveBack = key.withhold();
    try {
      await stopKeyUsers();
      key.storeKey(next);
    } catch (error) {
      giveBack();
      throw error;
    }
    return { saved: true } as const;
  };

  return {
    "key:status": () => ({
      hasKey: key.current !== null,
      keyUnreadable: key.unreadable,
      keyLoading: false,
    }),
    "key:set"(_page, text) {
      const next = text.trim();
      if (next === "") throw new Error(t("error.enterKey"));
      const owner = account();
      return life.serialize(() => replaceKey(next, owner));
    },
    "key:clear": () =>
      life.serialize(async () => {
        key.drop();
        await stopKeyUsers();
        key.forget();
        return true as const;
      }),
  };
}
