import { createHash, randomBytes } from "node:crypto";
import type { LocalAccount } from "./account-tokens.ts";
import type { SignInQuestion } from "./sign-in-question.ts";

const lifetimeMs = 60_000;

interface Answer {
  account: LocalAccount;
  question: SignInQuestion;
  expiresAt: number;
}

/** Codes that the browser carries to the program, which exchanges each of them once. */
export class SignInCodes {
  readonly #answers = new Map<string, Answer>();

  issue(account: LocalAccount, question: SignInQuestion): string {
    const now = Date.now();
    for (const [code, { expiresAt }] of this.#answers) {
      if (expiresAt < now) this.#answers.delete(code);
    }
    const code = randomBytes(32).toString("base64url");
    this.#answers.set(code, { account, question, expiresAt: now + lifetimeMs });
    return code;
  }

  /** The answer behind a code, if whoever has it is also who asked. */
  redeem(code: string, codeVerifier: string, redirectUri: string): Answer | undefined {
    const answer = this.#answers.get(code);
    this.#answers.delete(code);
    if (!answer || answer.expiresAt < Date.now()) return undefined;
    const challenge = createHash("sha256").update(codeVerifier).digest("base64url");
    const { question } = answer;
    const isAsker = question.codeChallenge === challenge && question.redirectUri === redirectUri;
    return isAsker ? answer : undefined;
  }
}
