import { moduleForChat } from "@zundra/protocol/chat-list";
import { normalizeProjectPath, pathBaseName } from "@zundra/protocol/paths";
import type { ProjectRecord } from "@zundra/protocol/records/projects";
import { ProjectFinder } from "@zundra/protocol/sidebar-groups";
import type { ChatRow } from "../store/snapshot.ts";

/** A pinned chat, or those of one project together. */
export interface PinnedItem {
  /** "chat:<id>" or "pinned:<group>". */
  key: string;
  chats: ChatRow[];
  /** Of a group. */
  group?: { name: string; project: ProjectRecord | undefined };
}

/** What is pinned, in its order; a group stands where its first chat does. */
export function pinnedItems(
  pinned: readonly ChatRow[],
  projects: readonly ProjectRecord[],
): PinnedItem[] {
  const finder = new ProjectFinder(projects);
  const items = new Map<string, PinnedItem>();
  for (const chat of pinned) {
    const project = finder.projectOf(chat);
    const isInProject = project !== undefined && !project.state;
    const folder =
      !project && chat.scope === "folder" && moduleForChat(chat) === "code" ? chat.cwd : undefined;
    if (!isInProject && !folder) {
      const key = `chat:${chat.id}`;
      items.set(key, { key, chats: [chat] });
      continue;
    }
    const id = isInProject ? project.id : `folder:${normalizeProjectPath(folder ?? "")}`;
    const key = `pinned:${id}`;
    const name = isInProject ? project.name : pathBaseName(folder);
    const item = items.get(key) ?? { key, chats: [], group: { name, project } };
    item.chats.push(chat);
    items.set(key, item);
  }
  return [...items.values()];
}
