import type { PersonalBot } from "@zundra/protocol/records/assistants";
import type { ContextCandidate } from "@zundra/protocol/records/files";
import type { ProjectRecord } from "@zundra/protocol/records/projects";

/** What a mention can stand for, as a row of the list. */
export interface MentionItem {
  /** "attach-action": the composer's own row, which lets the user pick a file. */
  kind: ContextCandidate["kind"] | "project" | "assistant" | "attach-action";
  id: string;
  label: string;
  detail?: string | undefined;
  path?: string | undefined;
  timeLabel?: string | undefined;
  updatedAt?: string | undefined;

  bot?: PersonalBot | undefined;

  /** Of a conversation. */
  projectId?: string | undefined;
  projectName?: string | undefined;
  /** It stands below its project. */
  nestedUnderProjectId?: string | undefined;

  /** Of a project. */
  project?: ProjectRecord | undefined;
  chatCount?: number | undefined;
  expanded?: boolean | undefined;
}

export type MentionTabId = "recent" | "mates" | "projects" | "chats" | "files";

export interface MentionSection {
  key: string;
  /** Its heading. */
  label?: string | undefined;
  items: MentionItem[];
}

/** What the list of mentions shows. */
export interface MentionModel {
  tabs: readonly { id: MentionTabId; label: string }[];
  activeTab: MentionTabId;
  expandedProjectIds: ReadonlySet<string>;
  sections: readonly MentionSection[];
  /** The rows of all sections; a row is known by its place here. */
  items: readonly MentionItem[];
  hasQuery: boolean;
}
