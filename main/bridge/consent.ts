import { rmSync } from "node:fs";
import { join } from "node:path";
import { t } from "@zundra/localization/strings";
import type { Dialogs, ShellWindow } from "@zundra/shell/desktop-shell";
import { Listeners } from "@zundra/shell/listeners";
import { readOrBeginAnew } from "@zundra/system/damaged-file";
import { readJsonState } from "@zundra/system/json-state";
import { replaceFile } from "@zundra/system/replace-file";
import { sha256 } from "@zundra/system/sha256";
import * as z from "zod/mini";
import { bridgeFolder } from "./registry.ts";

const answer = z.object({ version: z.literal(1), uid: z.string(), given: z.boolean() });

/**
 * Whether chats of an account that live elsewhere may run commands here and reach more than mounted folders. The
 * service's word that somebody has agreed is not enough: the program itself asks, on this computer.
 */
export class DeviceConsent {
  /** The account's answer is another one. */
  readonly onChanged: Listeners<[uid: string]>["add"];
  readonly #changed = new Listeners<[uid: string]>();
  readonly #home: string;
  readonly #dialogs: Pick<Dialogs, "showMessage">;
  readonly #onProblem: (error: unknown) => void;
  readonly #answers = new Map<string, boolean | undefined>();
  /** Several windows may want to know at once. */
  readonly #questions = new Map<string, Promise<boolean>>();

  constructor(
    home: string,
    dialogs: Pick<Dialogs, "showMessage">,
    onProblem: (error: unknown) => void,
  ) {
    this.#home = home;
    this.#dialogs = dialogs;
    this.#onProblem = onProblem;
    this.onChanged = this.#changed.add;
  }

  given(uid: string): boolean {
    return this.#answerOf(uid) === true;
  }

  /** Asks the user, once. Whatever they answer, only the settings change it later. */
  async ask(uid: string, window: ShellWindow): Promise<boolean> {
    const known = this.#answerOf(uid);
    if (known !== undefined) return known;
    const question = this.#questions.get(uid) ?? this.#ask(uid, window);
    this.#questions.set(uid, question);
    try {
      return await question;
    } finally {
      this.#questions.delete(uid);
    }
  }

  async #ask(uid: string, window: ShellWindow): Promise<boolean> {
    const button = await this.#dialogs.showMessage(window, {
      type: "question",
      title: "Zundra",
      message: t("local.device.access"),
      detail: t("local.device.accessDetail"),
      buttons: [t("peer.decline"), t("computer.grantAccess")],
      defaultButton: 0,
      cancelButton: 0,
    });
    this.set(uid, button === 1);
    return button === 1;
  }

  set(uid: string, given: boolean): void {
    if (this.#answerOf(uid) === given) return;
    const path = this.#path(uid);
    try {
      replaceFile(path, JSON.stringify({ version: 1, uid, given }));
    } catch (error) {
      if (given) throw error;
      // A full disk has no room for a no, but without a yes there is none.
      rmSync(path, { force: true });
    }
    this.#answers.set(uid, given);
    this.#changed.emit(uid);
  }

  /** Nothing, where nobody was asked yet. */
  #answerOf(uid: string): boolean | undefined {
    if (!this.#answers.has(uid)) this.#answers.set(uid, this.#read(uid));
    return this.#answers.get(uid);
  }

  #read(uid: string): boolean | undefined {
    const path = this.#path(uid);
    return readOrBeginAnew(path, this.#onProblem, () =>
      readJsonState<boolean | undefined>(path, {
        empty: () => undefined,
        accept(value) {
          const kept = answer.parse(value);
          if (kept.uid !== uid) throw new Error("It is another account's answer.");
          return kept.given;
        },
      }),
    );
  }

  #path(uid: string): string {
    return join(bridgeFolder(this.#home), `${sha256(uid)}.consent.json`);
  }
}
