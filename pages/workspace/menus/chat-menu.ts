import { isChatActive, itemsForChat, moduleForChat } from "@zundra/protocol/chat-list";
import { isZundraAgent } from "@zundra/protocol/engine-identity";
import { projectForChat, projectHasPath } from "@zundra/protocol/paths";
import type { MenuPoint, MenuRow } from "../kit/menus/menu-items.ts";
import type { ChatRow, OpenChat, WorkspaceSnapshot } from "../store/snapshot.ts";
import { type MenuTools, whileOffline } from "./menu-tools.ts";
import { isPlaceholderTitle } from "../facts/window-title.ts";

type Chat = ChatRow | OpenChat;
type Place = "sidebar" | "toolbar";

const separator = { separator: true } as const;

/** Who asked hears of a failure from the store. */
const quietly = (work: Promise<unknown>) => void work.catch(() => undefined);

const chatOf = ({ chats, chat }: WorkspaceSnapshot, chatId: string): Chat | undefined =>
  chats.find(({ id }) => id === chatId) ?? (chat?.id === chatId ? chat : undefined);

function hasHistory(chat: Chat): boolean {
  const count = chat.turnCount ?? ("turns" in chat ? chat.turns.length : 0);
  return !!chat.threadId || count > 0;
}

/** What can be done with a chat, its deletion first asked about. */
export function chatMenus({ store, t, openMenu, dialog }: MenuTools) {
  const title = (chat: { title?: string | null } | null | undefined): string =>
    isPlaceholderTitle(chat?.title) ? t("chat.untitled") : (chat?.title ?? "");

  const confirmDeleteChat = async (chatId: string): Promise<void> => {
    const chat = chatOf(store.getSnapshot(), chatId);
    if (!chat || isChatActive(chat)) return;
    const { ownFiles } = store.api?.chats ?? {};
    const count = chat.scope === "scratch" && (await ownFiles?.(chatId).catch(() => 0));
    const question = t("deleteChat.body", { title: title(chat) });
    dialog({
      title: t("deleteChat.title"),
      message: count ? `${question} ${t("local.chat.filesGo", { count })}` : question,
      confirm: t("deleteChat.confirm"),
      danger: true,
      submit: () => quietly(store.chats.deleteChat(chatId)),
    });
  };

  const rename = (chat: Chat) =>
    dialog({
      title: t("rename.title"),
      label: t("rename.label"),
      initial: isPlaceholderTitle(chat.title) ? "" : chat.title,
      submit: (name) => quietly(store.chatList.renameChat(chat.id, name)),
    });

  /** What arranges it in the list. */
  const listRows = (chat: Chat): MenuRow[] => {
    const { id, archived, pinned, unread } = chat;
    const pin: MenuRow = {
      id: "chat:pin",
      label: t(pinned ? "shell.unpin" : "shell.pin"),
      icon: "pin",
      action: () => quietly(store.chatList.togglePin(id)),
    };
    const read: MenuRow = {
      id: "chat:unread",
      label: t(unread ? "chatMenu.markRead" : "chatMenu.markUnread"),
      icon: unread ? "check" : "message",
      action: () => quietly(store.chatList.toggleUnread(id)),
    };
    return [
      ...(!archived || pinned ? [pin] : []),
      ...(!archived && !isChatActive(chat) ? [read] : []),
      {
        id: "chat:rename",
        label: t("chatMenu.rename"),
        icon: "pencil",
        action: () => rename(chat),
      },
    ];
  };

  /** What hands it on. */
  const copyRows = (chat: Chat): MenuRow[] => {
    const { id } = chat;
    const { projects, identity } = store.getSnapshot();
    const { api } = store;
    const isAlone = chat.scope === "folder" && !projectForChat(chat, projects);
    const candidate = isAlone
      ? projects.find((project) => !project.state && projectHasPath(project, chat.cwd))
      : undefined;
    const share: MenuRow = {
      id: "chat:share",
      label: t("share.menu"),
      icon: "share",
      disabled: !hasHistory(chat),
      action: () => store.ui.setUi({ shareChatId: id, shareArtifactHint: null }),
    };
    const save: MenuRow = {
      id: "chat:export",
      label: t("export.menu"),
      icon: "download",
      action: () => store.ui.setUi({ exportChatId: id }),
    };
    const add = (project: { id: string; name: string }): MenuRow => ({
      id: "chat:add-to-project",
      label: t("shell.addChatToProject", { name: project.name }),
      icon: "folder",
      action: () => store.projects.addChatToProject(id, project.id),
    });
    const canBecomeProject = !chat.projectId && chat.scope === "scratch";
    const saveAsProject: MenuRow = {
      id: "chat:save-project",
      label: t("shell.saveAsProject"),
      icon: "folder",
      disabled: isChatActive(chat),
      action: () =>
        dialog({
          title: t("shell.saveAsProject"),
          label: t("shell.projectName"),
          initial: title(chat),
          confirm: t("common.save"),
          submit: (name) => store.projects.saveChatAsProject(id, name),
        }),
    };
    return [
      ...(api?.shares?.publish && identity.user ? [share] : []),
      ...(api?.chats?.saveAsProject && canBecomeProject ? [saveAsProject] : []),
      ...(api?.chatExport?.save ? [save] : []),
      ...(candidate && api?.projects?.addChat ? [add(candidate)] : []),
      {
        id: "chat:duplicate",
        label: t("chatMenu.duplicate"),
        icon: "copy",
        disabled: isChatActive(chat) || !hasHistory(chat),
        ...whileOffline({ store, t }, id),
        action: () => store.chats.runAction(id, "fork"),
      },
    ];
  };

  /** What the agent does with it. */
  const agentRows = (chat: Chat): MenuRow[] => {
    const { id, agent = "zundra", threadId } = chat;
    const isKnownToAgent = !!threadId || agent === "claude" || isZundraAgent(agent);
    const disabled = isChatActive(chat) || !hasHistory(chat) || !isKnownToAgent;
    const compact: MenuRow = {
      id: "chat:compact",
      label: t("chatMenu.compact"),
      title: t("chatMenu.compactDesc"),
      icon: "compact",
      disabled,
      ...whileOffline({ store, t }, id),
      action: () => store.chats.runAction(id, "compact"),
    };
    const review: MenuRow = {
      id: "chat:review",
      label: t("chatMenu.review"),
      title: t("chatMenu.reviewDesc"),
      icon: "eye",
      disabled,
      ...whileOffline({ store, t }, id),
      action: () => store.chats.runAction(id, "review"),
    };
    return [separator, compact, ...(moduleForChat(chat) === "code" ? [review] : [])];
  };

  /** What takes it away. */
  const endRows = (chat: Chat): MenuRow[] => {
    const { id, archived } = chat;
    const project = projectForChat(chat, store.getSnapshot().projects);
    const disabled = isChatActive(chat);
    const archive: MenuRow = {
      id: "chat:archive",
      label: t(archived ? "chatMenu.unarchive" : "chatMenu.archive"),
      icon: archived ? "unarchive" : "archive",
      disabled,
      action: () => quietly(store.chats.toggleArchive(id)),
    };
    return [
      ...(project?.state === "archived" ? [] : [archive]),
      {
        id: "chat:delete",
        label: t("chatMenu.delete"),
        icon: "trash",
        tone: "danger",
        disabled,
        action: () => quietly(confirmDeleteChat(id)),
      },
    ];
  };

  /** What stands beside the chat elsewhere, and has no room on a phone. */
  const phoneRows = ({ id }: Chat): MenuRow[] => {
    const { agents, chats, schedules, sideQuestions } = store;
    const hasTasks = itemsForChat(store.getSnapshot().schedules, id).length > 0;
    const offline = whileOffline({ store, t }, id);
    return [
      {
        id: "chat:new",
        label: t("sidebar.newChat"),
        icon: "compose",
        action: () => chats.newChat(),
      },
      {
        id: "chat:side",
        label: t("workflow.side"),
        icon: "message",
        ...offline,
        action: sideQuestions.startNewSideChat,
      },
      {
        id: "chat:schedule",
        label: t("schedule.title"),
        icon: "clock",
        ...offline,
        action: () =>
          hasTasks ? schedules.toggleScheduleSidebar() : agents.setWorkflowMode("schedule"),
      },
      separator,
    ];
  };

  const chatMenuItems = (chatId: string, place: Place = "sidebar"): MenuRow[] => {
    const chat = chatOf(store.getSnapshot(), chatId);
    if (!chat) return [];
    const isOnPhone = store.clientProfile.shell === "mobile" && place === "toolbar";
    return [
      ...(isOnPhone ? phoneRows(chat) : []),
      ...listRows(chat),
      ...copyRows(chat),
      ...(place === "toolbar" ? agentRows(chat) : []),
      separator,
      ...endRows(chat),
    ];
  };

  return {
    /** What a chat is called; also one that has no title yet. */
    title,
    confirmDeleteChat: (chatId: string): void => quietly(confirmDeleteChat(chatId)),
    chatMenu: (chatId: string, anchor: HTMLElement, place?: Place, point?: MenuPoint): void =>
      openMenu(anchor, chatMenuItems(chatId, place), false, place === "toolbar", point),
  };
}
