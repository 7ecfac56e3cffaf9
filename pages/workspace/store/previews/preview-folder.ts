import { normalizeProjectPath } from "@zundra/protocol/paths";
import type { PreviewScope } from "@zundra/protocol/records/previews";
import type { WorkspaceSnapshot } from "../snapshot.ts";

type Shown = Pick<
  WorkspaceSnapshot,
  "selected" | "chat" | "projectId" | "module" | "config" | "projects"
>;

/** Whose folder may hold projects that run beside the chat. */
export interface PreviewFolder {
  scope: PreviewScope;
  cwd: string;
  /** Another one for another chat or project, and for another folder of it. */
  key: string;
}

/** That of the open chat, or of the project in which the next one will work. */
export function previewFolder(snapshot: Shown): PreviewFolder | undefined {
  const { selected, chat, projectId, module, config, projects } = snapshot;
  if (selected !== null) {
    if (chat?.id !== selected || chat.scope === "computer" || !chat.cwd) return undefined;
    const { id: chatId, cwd } = chat;
    return { scope: { chatId }, cwd, key: `chat:${chatId}:${cwd}` };
  }
  const { scope, cwd } = config;
  if (scope !== "folder" || !cwd || (projectId === null && module !== "code")) return undefined;
  const folder = normalizeProjectPath(cwd);
  const project = projects.find(
    ({ id, state, cwd: own }) =>
      !state && (projectId === null || id === projectId) && normalizeProjectPath(own) === folder,
  );
  return project && { scope: { projectId: project.id }, cwd, key: `folder:${project.id}:${cwd}` };
}

const choices = ["selected", "projectId", "module", "config", "projects"] as const;

/** Asked at every change of the page. */
export function isSamePreviewFolder(one: Shown, other: Shown): boolean {
  const [a, b] = [one.chat, other.chat];
  const isSameChat = a === b || (a?.id === b?.id && a?.cwd === b?.cwd && a?.scope === b?.scope);
  if (isSameChat && choices.every((name) => one[name] === other[name])) return true;
  return previewFolder(one)?.key === previewFolder(other)?.key;
}
