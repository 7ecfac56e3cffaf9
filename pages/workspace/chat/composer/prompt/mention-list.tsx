import type { ContextCandidate } from "@zundra/protocol/records/files";
import { useState } from "react";
import type { KeyboardEvent, Ref } from "react";
import { extractChatArtifacts } from "../../../facts/artifacts/chat-artifacts.ts";
import { friendlyErrorFeedback } from "../../../facts/errors/error-feedback.ts";
import { chatOrConfig } from "../../../facts/open-chat.ts";
import { useMates } from "../../../kit/assistants/assistants-context.ts";
import { isRightToLeft } from "../../../kit/direction.ts";
import { useTranslation } from "../../../store/language.tsx";
import type { WorkspaceSnapshot } from "../../../store/snapshot.ts";
import { useWorkspace, useWorkspaceValue } from "../../../store/workspace-context.tsx";
import type { MentionItem, MentionModel, MentionTabId } from "../../mentions/mention-items.ts";
import { useMentionModel } from "../../mentions/mention-model.ts";
import { MentionSuggestions } from "../../mentions/mention-suggestions.tsx";
import { recentChangedFiles } from "../../mentions/recent-changed-files.ts";
import { useDerived } from "../use-composer-state.ts";
import { useActiveOption } from "./active-option.ts";
import { useMentionCandidates } from "./mention-candidates.ts";
import { type SuggestionKeys, useSuggestionKeys } from "./suggestion-keys.ts";

interface MentionListProps {
  query: string;
  keys: Ref<SuggestionKeys>;
  onActive: (option: string | undefined) => void;
  /** `isBrowsing`: the user wants to see what is in it. */
  onPick: (item: MentionItem, isBrowsing: boolean) => void;
  onDismiss: () => void;
}

const noCandidates: readonly ContextCandidate[] = [];

/** Where the agent works, if it works in a folder. */
const folderOf = (snapshot: WorkspaceSnapshot) => {
  const { scope, cwd } = chatOrConfig(snapshot);
  return (scope === "folder" ? cwd : snapshot.chat?.cwd) || null;
};

const changedFiles = (snapshot: WorkspaceSnapshot) =>
  snapshot.chat ? recentChangedFiles(extractChatArtifacts(snapshot.chat), folderOf(snapshot)) : [];

/** The list as it can be changed: its tab, and which projects are open in it. */
function useModel(query: string) {
  const { snapshot } = useWorkspace();
  const { chats, projects, devices, selected, stagedChatId } = snapshot;
  const cwd = useWorkspaceValue(folderOf);
  const mates = useMates();
  const [tab, selectTab] = useState<MentionTabId>("recent");
  const [opened, setOpened] = useState<ReadonlyMap<string, boolean>>(new Map());
  const found = useMentionCandidates({ chatId: selected ?? stagedChatId, cwd }, query);
  const model = useMentionModel({
    mentionQuery: query,
    selectedTab: tab,
    projectExpandOverrides: opened,
    currentChatId: selected,
    chats,
    mates,
    projects,
    devices,
    mentionFiles: found.answer?.items ?? noCandidates,
    chatCanvasFiles: useDerived(changedFiles),
    activeCwd: cwd,
  });
  const toggleProject = (id: string, isOpen: boolean) =>
    setOpened((before) => new Map(before).set(id, !isOpen));
  return { model, found, selectTab, toggleProject };
}

/** The tab beside the open one, also from one end to the other. */
function tabBeside({ tabs, activeTab }: MentionModel, step: number): MentionTabId | undefined {
  const place = tabs.findIndex(({ id }) => id === activeTab);
  return tabs[(place + step + tabs.length) % tabs.length]?.id;
}

/** What a mention can stand for, as long as one is typed. */
export function MentionList({ query, keys, onActive, onPick, onDismiss }: MentionListProps) {
  const { t } = useTranslation();
  const { model, found, selectTab, toggleProject } = useModel(query);
  const [chosen, setChosenFor] = useState({ query, index: 0 });
  const [scrolls, setScrolls] = useState(0);
  const setChosen = (index: number) => setChosenFor({ query, index });
  const active = Math.min(chosen.query === query ? chosen.index : 0, model.items.length - 1);
  useActiveOption(active, onActive);

  const openTab = (tab: MentionTabId) => {
    selectTab(tab);
    setChosen(0);
  };
  const pick = (item: MentionItem, isBrowsing: boolean) => {
    if (!isBrowsing || item.kind !== "project" || !item.chatCount) onPick(item, isBrowsing);
    else {
      if (model.activeTab !== "projects") openTab("projects");
      toggleProject(item.id, item.expanded === true);
    }
  };

  /** The arrow keys go through a tree, and from tab to tab. */
  const onOtherKey = ({ key }: KeyboardEvent): boolean => {
    const isRight = key === "ArrowRight";
    if ((!isRight && key !== "ArrowLeft") || query || model.tabs.length < 2) return false;
    const isForward = isRight !== isRightToLeft(document.documentElement);
    const item = model.activeTab === "projects" ? model.items[active] : undefined;
    const parent = model.items.findIndex(({ id }) => id === item?.nestedUnderProjectId);
    const canToggle = item?.kind === "project" && !!item.chatCount && !item.expanded === isForward;
    if (canToggle) toggleProject(item.id, !isForward);
    else if (!isForward && parent >= 0) {
      toggleProject(model.items[parent]?.id ?? "", true);
      setChosen(parent);
    } else openTab(tabBeside(model, isForward ? 1 : -1) ?? "recent");
    return true;
  };

  useSuggestionKeys({
    keys,
    count: model.items.length,
    active,
    isLoading: found.isAsking,
    onOtherKey,
    move: (index) => {
      setChosen(index);
      setScrolls((count) => count + 1);
    },
    pick: (index, withTab) => {
      const item = model.items[index];
      if (item) pick(item, withTab);
    },
    dismiss: onDismiss,
  });

  return (
    <MentionSuggestions
      model={model}
      activeIndex={active}
      scrollTrigger={scrolls}
      loading={found.isAsking && model.items.length === 0}
      error={found.error ? (friendlyErrorFeedback(found.error, t) ?? "") : ""}
      partial={found.answer?.partial ?? false}
      onSelectTab={openTab}
      onToggleProject={toggleProject}
      onBrowseFolder={(item) => onPick(item, true)}
      onHoverIndex={setChosen}
      onPick={(item) => pick(item, false)}
    />
  );
}
