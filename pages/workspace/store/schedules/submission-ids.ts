import type { ComposerCapture, ComposerSession } from "../composer/composer-session.ts";
import type { WorkspaceSnapshot } from "../snapshot.ts";

type Source = "text" | "form";

/**
 * Names each submission, so that a second click, or a second try after a lost answer, makes no second task. Other
 * words, or another agent, are another submission.
 */
export class SubmissionIds {
  readonly #ids = new WeakMap<ComposerSession, Map<Source, { signature: string; id: string }>>();

  idFor(
    { session, agent, config }: ComposerCapture,
    chat: WorkspaceSnapshot["chat"],
    source: Source,
    payload: unknown,
  ): string {
    const own = this.#ids.get(session) ?? new Map<Source, { signature: string; id: string }>();
    this.#ids.set(session, own);
    const { model, effort, permission } = chat ?? config;
    const signature = JSON.stringify([chat?.agent ?? agent, model, effort, permission, payload]);
    const known = own.get(source);
    if (known?.signature === signature) return known.id;
    const id = crypto.randomUUID();
    own.set(source, { signature, id });
    return id;
  }

  /** It has arrived: whoever asks for the same again means another task. */
  arrived({ session }: ComposerCapture, source: Source, id: string): void {
    const own = this.#ids.get(session);
    if (own?.get(source)?.id === id) own.delete(source);
  }
}
