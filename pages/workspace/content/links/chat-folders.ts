import { useMemo } from "react";
import { pathDisplayLabel } from "../../facts/paths/path-labels.ts";
import { previewProjectByRoot, resolveChatPath } from "../../facts/paths/workspace-paths.ts";
import type { ProjectPreview } from "../../facts/paths/workspace-paths.ts";
import type { WorkspaceSnapshot } from "../../store/snapshot.ts";
import { useWorkspaceValue } from "../../store/workspace-context.tsx";

/** What the page knows of the folders of a chat. */
export interface ChatFolders {
  /** The chat's own; nothing for a chat that isn't open. */
  cwd: string | undefined;
  previews: readonly ProjectPreview[];
  /** By the chat and the whole path: "<chat>:<path>". */
  directories: Readonly<Record<string, unknown>>;
}

export const noFolders: ChatFolders = { cwd: undefined, previews: [], directories: {} };

export function chatFoldersOf(snapshot: WorkspaceSnapshot, chatId: string): ChatFolders {
  const { chat, projectPreviews = [], directoryPaths } = snapshot;
  if (chat?.id !== chatId) return noFolders;
  return { cwd: chat.cwd ?? undefined, previews: projectPreviews, directories: directoryPaths };
}

/** The same object while nothing of it changes. */
export function useChatFolders(chatId: string): ChatFolders {
  const isOpen = useWorkspaceValue(({ chat }) => chat?.id === chatId);
  const cwd = useWorkspaceValue(({ chat }) => chat?.cwd) ?? undefined;
  const previews = useWorkspaceValue(({ projectPreviews }) => projectPreviews);
  const directories = useWorkspaceValue(({ directoryPaths }) => directoryPaths);
  return useMemo(
    () => (isOpen ? { cwd, previews: previews ?? noFolders.previews, directories } : noFolders),
    [isOpen, cwd, previews, directories],
  );
}

export type KnownFolder = { kind: "project"; preview: ProjectPreview } | { kind: "directory" };

/** The folder that a path is, as far as the page knows. */
export function knownFolderOf(
  { cwd, previews, directories }: ChatFolders,
  chatId: string,
  path: string,
): KnownFolder | undefined {
  const preview = previews.length > 0 && previewProjectByRoot(previews, path, cwd);
  if (preview) return { kind: "project", preview };
  const isKnown = Object.hasOwn(directories, `${chatId}:${resolveChatPath(path, cwd)}`);
  return isKnown ? { kind: "directory" } : undefined;
}

/** A path as it reads beside others of its chat. */
export const chatPathLabel = ({ cwd }: ChatFolders, path: string): string =>
  pathDisplayLabel(path, cwd).display;
