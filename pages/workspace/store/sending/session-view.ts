import { type ComposerSession, contentOf } from "../composer/composer-session.ts";
import type { Composer } from "../composer/composer.ts";
import type { Records } from "../records/records.ts";
import type { WorkspaceSnapshot } from "../snapshot.ts";
import type { WorkspaceState } from "../workspace-state.ts";

interface Families {
  state: WorkspaceState;
  records: Pick<Records, "get">;
  composer: Pick<Composer, "isCurrent">;
}

/** The snapshot as it would be if the page showed this composer, since the user may be elsewhere by now. */
export function viewOf(
  session: ComposerSession,
  { state, records, composer }: Families,
): WorkspaceSnapshot {
  const now = state.getSnapshot();
  if (composer.isCurrent({ session })) return now;
  const chat = session.selected === null ? undefined : records.get(session.selected);
  return { ...now, ...contentOf(session), chat: chat ?? null };
}
