import { isAbsolutePath, pathBaseName } from "./paths.ts";
import type { TurnItem } from "./records/turn.ts";

/** What a step of a turn may tell elsewhere of files that stay on this device. */
const told = [
  "id",
  "type",
  "status",
  "phase",
  "title",
  "name",
  "tool",
  "server",
  "callId",
  "parentToolUseId",
  "startedAt",
  "completedAt",
  "exitCode",
  "plan",
  "explanation",
  "agent",
  "role",
  "agentTurnId",
] as const;
/** Their words are the agent's or the user's own. */
const messages: ReadonlySet<string> = new Set(["agentMessage", "userMessage", "reasoning"]);

/** As others are to see it: in the turn's folder by its way there, elsewhere by its name alone. */
function shownPath(path: string, folder: string | undefined): string {
  if (!isAbsolutePath(path)) return path;
  const [full, outer] = [path, folder ?? ""].map((one) => one.replaceAll("\\", "/"));
  const isInside = folder !== undefined && full!.startsWith(`${outer}/`);
  return isInside ? full!.slice(outer!.length + 1) : pathBaseName(path);
}

/** The step without contents of local files: what was read, printed or changed stays here. */
export function localWorkspaceActivity(item: TurnItem, folder?: string): TurnItem {
  const { text, summary, displayText, attachments, changes, items } = item;
  const kept = Object.fromEntries(
    told.flatMap((name) => (name in item ? [[name, item[name]]] : [])),
  );
  return {
    ...kept,
    id: item.id,
    type: item.type,
    ...(messages.has(item.type) && {
      ...(text !== undefined && { text }),
      ...(displayText !== undefined && { displayText }),
      ...(summary && { summary }),
      ...(attachments && { attachments }),
    }),
    ...(changes && {
      changes: changes.map(({ path, kind }) => ({
        path: shownPath(path, folder),
        kind,
      })),
    }),
    ...(items && { items: items.map((one) => localWorkspaceActivity(one, folder)) }),
  };
}
