import { artifactTitleForPath } from "../../../facts/artifacts/artifact-titles.ts";
import { pathDisplayLabel } from "../../../facts/paths/path-labels.ts";
import type { PathLabel } from "../../../facts/paths/path-labels.ts";
import type { WorkspaceController } from "../../../store/workspace-controller.ts";
import type { CardPlace } from "../card-call.ts";

/** What a file of a chat is called: by its title, if it has one. */
export function chatPathLabel(
  store: WorkspaceController,
  { chatId, cwd }: CardPlace,
  path: string,
): PathLabel {
  const { chat } = store.getSnapshot();
  const title = chat?.id === chatId ? artifactTitleForPath(chat, path) : undefined;
  return title ? { short: title, display: title } : pathDisplayLabel(path, cwd);
}
