import { changeBetween, type TextChange } from "@zundra/protocol/text-change";
import type { ComposerSession } from "./composer-session.ts";

/** As many changes are remembered: a message is looked at for a moment only. */
const longest = 200;

interface Log {
  /** How many changes there were before those that are remembered. */
  forgotten: number;
  changes: TextChange[];
}

/** How the texts of composers went on, so that what was sent is found there wherever it is by now. */
export class TextLog {
  readonly #logs = new WeakMap<ComposerSession, Log>();

  /** To be noted together with a text. */
  revisionOf(session: ComposerSession): number {
    const { forgotten, changes } = this.#logOf(session);
    return forgotten + changes.length;
  }

  /** `change`: exactly what happened, where somebody knows it. */
  changed(session: ComposerSession, now: string, change?: TextChange): void {
    if (now === session.draft) return;
    const log = this.#logOf(session);
    log.changes.push(change ?? changeBetween(session.draft, now));
    if (log.changes.length <= longest) return;
    log.changes.shift();
    log.forgotten += 1;
  }

  /** Where the whole text of that time begins now; nothing once it was changed itself. */
  placeOf(session: ComposerSession, text: string, revision: number): number | undefined {
    const { forgotten, changes } = this.#logOf(session);
    if (revision < forgotten) return undefined;
    let start = 0;
    for (const { at, removed, inserted } of changes.slice(revision - forgotten)) {
      if (at + removed <= start) start += inserted.length - removed;
      else if (at < start + text.length) return undefined;
    }
    return start;
  }

  #logOf(session: ComposerSession): Log {
    const log = this.#logs.get(session) ?? { forgotten: 0, changes: [] };
    this.#logs.set(session, log);
    return log;
  }
}
