import type { MouseEvent } from "react";
import { projectKindIcon } from "../../facts/icons/project-kind-icon.ts";
import { referencePathTooltip } from "../../facts/paths/references.ts";
import { withVisibleMarks } from "../../facts/visible-marks.ts";
import { useAssistants } from "../../kit/assistants/assistants-context.ts";
import { FileIcon } from "../../kit/icons/file-icon.tsx";
import { Icon } from "../../kit/icons/icon.tsx";
import type { IconName } from "../../kit/icons/icon.tsx";
import { useTranslation } from "../../store/language.tsx";
import type { MentionItem, MentionTabId } from "./mention-items.ts";

const icons: Partial<Record<MentionItem["kind"], IconName>> = {
  "attach-action": "paperclip",
  folder: "folder",
  skill: "package",
  conversation: "message",
  device: "laptop",
  agent: "bot",
};

function ItemIcon({ item, name }: { item: MentionItem; name: string }) {
  const { Face } = useAssistants();
  if (item.bot && Face) return <Face bot={item.bot} size={16} />;
  if (item.kind === "file") return <FileIcon filePath={name} />;
  if (item.kind === "project") return <Icon name={projectKindIcon(item.project)} />;
  return <Icon name={icons[item.kind] ?? "search"} />;
}

/** A path in two parts: what it is, and where. */
function partsOf({ kind, label }: MentionItem): { name: string; folder: string } {
  if (kind !== "file" && kind !== "folder") return { name: label, folder: "" };
  const segments = label.replace(/\/$/, "").split("/");
  const name = segments.pop() ?? "";
  return { name, folder: segments.length > 0 ? `${segments.join("/")}/` : "" };
}

const joined = (...parts: (string | undefined)[]) => parts.filter(Boolean).join(" · ");

/** What the row says beside the name. */
function useDescription(item: MentionItem, tab: MentionTabId): string | undefined {
  const { t } = useTranslation();
  const { kind, detail, timeLabel, projectName, expanded, chatCount, nestedUnderProjectId } = item;
  if (kind === "project") {
    if (tab !== "projects") return joined(t("shell.projectMenu"), timeLabel);
    return expanded || !chatCount ? undefined : t("shell.projectChatsCount", { count: chatCount });
  }
  if (kind === "assistant") {
    return tab === "mates" && detail ? detail : joined(t("assistants.title"), timeLabel);
  }
  if (kind !== "conversation") return detail;
  return tab === "chats" || nestedUnderProjectId ? timeLabel : joined(projectName, timeLabel);
}

interface MentionRowProps {
  item: MentionItem;
  index: number;
  tab: MentionTabId;
  isActive: boolean;
  /** Rows of a tree have room for the handle of those that open. */
  inTree: boolean;
  onToggleProject: (projectId: string, isExpanded: boolean) => void;
  onBrowseFolder?: ((item: MentionItem) => void) | undefined;
  onHoverIndex: (index: number) => void;
  onPick: (item: MentionItem) => void;
}

/** Pressed with the main button; the row itself doesn't hear of it. */
const pressed = (act: () => void) => (event: MouseEvent) => {
  event.stopPropagation();
  event.preventDefault();
  if (event.button === 0) act();
};

export function MentionRow(props: MentionRowProps) {
  const { item, index, tab, isActive, inTree, onToggleProject, onBrowseFolder } = props;
  const { t } = useTranslation();
  const { name, folder } = partsOf(item);
  const description = useDescription(item, tab);
  const isOwnFile = /\/zundra\/artifacts\//i.test(item.path ?? "");
  const canOpen = inTree && item.kind === "project" && !!item.chatCount;

  return (
    <div
      id={`composer-context-${index}`}
      className="suggest-row"
      // oxlint-disable-next-line jsx-a11y/prefer-tag-over-role -- the focus stays in the text field
      role="option"
      aria-selected={isActive}
      tabIndex={-1}
      data-context-kind={item.kind}
      data-nested={item.nestedUnderProjectId ? true : undefined}
      data-tooltip={isOwnFile ? undefined : referencePathTooltip(item.path, name)}
      onMouseMove={() => !isActive && props.onHoverIndex(index)}
      onMouseDown={pressed(() => props.onPick(item))}
    >
      {inTree && (
        // The arrow keys open and close it, too.
        <span
          className="suggest-handle"
          role="presentation"
          data-open={item.expanded}
          onMouseDown={
            canOpen ? pressed(() => onToggleProject(item.id, item.expanded === true)) : undefined
          }
        >
          {canOpen && <Icon name="chevronDown" className="fold" />}
        </span>
      )}
      <ItemIcon item={item} name={name} />
      <bdi className="suggest-name">{withVisibleMarks(name)}</bdi>
      {(folder || description) && (
        <span className="suggest-detail">{folder ? <bdi>{folder}</bdi> : description}</span>
      )}
      {item.kind === "folder" && (
        <span
          className="suggest-browse"
          role="presentation"
          data-tooltip={t("mentions.folderHint")}
          onMouseDown={onBrowseFolder && pressed(() => onBrowseFolder(item))}
        >
          <Icon name="chevronRight" />
        </span>
      )}
    </div>
  );
}
