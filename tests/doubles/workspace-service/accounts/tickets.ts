import type { ServiceTime } from "../transport/service-time.ts";
import type { Account } from "./account.ts";

const ticketLifeMs = 60_000;

/** Each opens one socket of its account. */
export class Tickets {
  readonly #given = new Map<string, { account: Account; until: number }>();
  readonly #time: ServiceTime;
  readonly #complain: (text: string) => void;

  constructor(time: ServiceTime, complain: (text: string) => void) {
    this.#time = time;
    this.#complain = complain;
  }

  give(account: Account): string {
    const ticket = crypto.randomUUID();
    this.#given.set(ticket, { account, until: this.#time.now() + ticketLifeMs });
    return ticket;
  }

  take(ticket: string): Account | undefined {
    const given = this.#given.get(ticket);
    this.#given.delete(ticket);
    // One that has waited too long is nobody's mistake.
    if (!given) this.#complain("A ticket opens one socket, and this one was used or never given.");
    return given && given.until >= this.#time.now() ? given.account : undefined;
  }
}
