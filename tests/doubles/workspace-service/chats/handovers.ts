import * as z from "zod/mini";
import type { Account } from "../accounts/account.ts";
import { Refusal } from "../transport/refusal.ts";
import { route } from "../transport/route.ts";

interface Notice {
  id: string;
  chatId: string;
  deviceId: string;
  resolved?: "continue" | "cancel";
  [more: string]: unknown;
}

/** Steps that an agent leaves to the user, in a device's browser or on its desktop. */
export class Handovers {
  readonly #notices = new Map<string, Notice>();
  readonly #kind: "browser" | "computer";
  readonly #account: Account;

  constructor(kind: "browser" | "computer", account: Account) {
    this.#kind = kind;
    this.#account = account;
  }

  add(notice: Notice): void {
    this.#notices.set(notice.id, notice);
    this.#account.pages.changed();
  }

  of(chatId: string): Notice[] {
    return [...this.#notices.values()].filter((notice) => notice.chatId === chatId);
  }

  /** The device says whether the step is really done. */
  async answer(chatId: string, id: string, decision: "continue" | "cancel"): Promise<object> {
    const notice = this.#notices.get(id);
    if (notice?.chatId !== chatId) throw new Refusal(404, "handover_not_found");
    const bridge = this.#account.bridges.get(notice.deviceId);
    const place = { chatId, workspaceId: bridge.channel };
    const params = { id, decision };
    const answer = await bridge.request(`bridge.${this.#kind}.answer`, params, place);
    const { accepted } = answer as { accepted: boolean };
    if (accepted) this.add({ ...notice, resolved: decision });
    return { accepted };
  }
}

const decision = z.strictObject({ id: z.string(), decision: z.enum(["continue", "cancel"]) });

export const handoverRoutes = (["browser", "computer"] as const).flatMap((kind) => [
  route(`GET /v1/sessions/:chat/${kind}-handovers`, {}, ({ account, ids }) => {
    return { items: account.handovers[kind].of(account.chats.get(ids.chat).id) };
  }),
  route(`POST /v1/sessions/:chat/${kind}-handovers`, { body: decision }, ({ account, ids, body }) =>
    account.handovers[kind].answer(ids.chat, body.id, body.decision),
  ),
]);
