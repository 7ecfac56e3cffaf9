import type { PeerMail } from "../../workbench/contracts/peer-mail.ts";

/** What other chats have written to a turn that runs here, until its agent has it. */
export class WaitingMail {
  /** How often the service has spoken of mail. */
  #notices = 0;
  /** What has come, but never reached the agent. */
  #text = "";

  notice(): void {
    this.#notices += 1;
  }

  /** Asks only when there is something, and once for all that has come until then. */
  async take(ask: () => Promise<string>): Promise<PeerMail> {
    const notices = this.#notices;
    this.#notices = 0;
    if (notices > 0) {
      try {
        this.#keep(await ask());
      } catch (error) {
        this.#notices += notices;
        throw error;
      }
    }
    const text = this.#text;
    this.#text = "";
    return { text, putBack: () => this.#keep(text) };
  }

  #keep(text: string): void {
    this.#text = [this.#text, text].filter(Boolean).join("\n\n");
  }
}
