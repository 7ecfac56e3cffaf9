import { UserError } from "@zundra/protocol/user-error";
import type { GeminiKey } from "../billing/gemini-key.ts";
import { oneByOne } from "../one-by-one.ts";
import type { ProgramLife } from "../program-life.ts";
import type { PageCaller } from "./guard.ts";
import type { HandlersOf } from "./handlers.ts";

export interface KeyOperationsOptions {
  key: GeminiKey;
  life: ProgramLife;
  /** Ends all work that was begun with the key. */
  stopKeyUsers: () => Promise<void>;
  /** "accepted", "rejected", or why the key could not be checked. */
  check: (key: string) => Promise<string>;
}

export function keyOperations(options: KeyOperationsOptions): HandlersOf<"key"> {
  const { key, life, stopKeyUsers, check } = options;
  // A check may take long on a bad network: only other changes of the key wait for it.
  const inTurn = oneByOne();

  const replaceKey = async (next: string, page: PageCaller) => {
    const changed = "The account changed while checking the key.";
    page.checkAccount(changed);
    if (life.quitting) throw new Error(changed);
    const giveBack = key.withhold();
    try {
      await stopKeyUsers();
      key.storeKey(next);
    } catch (error) {
      giveBack();
      throw error;
    }
  };

  return {
    "key:status": () => ({
      hasKey: key.current !== null,
      keyUnreadable: key.unreadable,
      keyLoading: false,
    }),
    "key:set"(page, text) {
      const next = text.trim();
      if (next === "") throw new UserError("error.enterKey");
      return inTurn(async () => {
        const verdict = await check(next);
        if (verdict !== "accepted") return { saved: false, reason: verdict };
        await life.serialize(() => replaceKey(next, page));
        return { saved: true };
      });
    },
    "key:clear": () =>
      inTurn(() =>
        life.serialize(async () => {
          key.drop();
          await stopKeyUsers();
          key.forget();
          return true as const;
        }),
      ),
  };
}
