/** Messages that were taken out of a mailbox. */
export interface PeerMail {
  /** What the agent reads; "" when nothing was waiting. */
  text: string;
  /** For a text that never reached the agent. */
  putBack: () => void;
}

export const noMail: PeerMail = { text: "", putBack: () => undefined };
