import type { PersonalBot } from "@zundra/protocol/records/assistants";
import { useContext, useMemo, useState } from "react";
import type { ReactNode } from "react";
import { hasAgentEntitlement } from "../../kit/assistants/agent-entitlement.ts";
import { useAssistants } from "../../kit/assistants/assistants-context.ts";
import { IconButton } from "../../kit/icon-button.tsx";
import type { RowOrder } from "../../sidebar/row-order.ts";
import type { RowProps } from "../../sidebar/sidebar-actions.ts";
import {
  type SidebarAssistants,
  SidebarAssistantsContext,
} from "../../sidebar/sidebar-assistants.ts";
import type { AssistantRow } from "../../sidebar/sidebar-rows.ts";
import { movedBeside } from "../../store/chat-list/pin-order.ts";
import { useTranslation } from "../../store/language.tsx";
import type { WorkspaceSnapshot } from "../../store/snapshot.ts";
import { useWorkspace, useWorkspaceValue } from "../../store/workspace-context.tsx";
import { ActiveAssistantRow, ArchivedAssistantRow } from "./assistant-row.tsx";
import { chatOf } from "./chat-of.ts";
import { lastMessage } from "./preview.ts";
import { BannerNote, FailureNote, SidebarNotesContext } from "./sidebar-notes.tsx";
import { inSidebarOrder, readAssistantOrder, writeAssistantOrder } from "./sidebar-order.ts";
import "./sidebar.css";

const keyOf = ({ id }: Pick<PersonalBot, "id">) => `assistant:${id}`;
const idOf = (key: string) => key.slice("assistant:".length);

const bannerKey = "assistants:banner";
const failureKey = "assistants:failure";

/** In pixels. */
const rowGap = 2;
const heights = { active: 44, archived: 24 };

const rowOf = (bot: PersonalBot, height: number): AssistantRow => ({
  kind: "assistant",
  key: keyOf(bot),
  chatId: bot.primaryChatId,
  height,
});

/** The assistants as they stand in the sidebar, and how the user moves them. */
function useOrderedRows(uid: string | null): AssistantRow[] {
  const { store } = useWorkspace();
  const { bots } = useAssistants();
  const [moved, setMoved] = useState<{ uid: string | null; order: readonly string[] }>();
  const order = useMemo(
    () => (moved?.uid === uid ? moved.order : readAssistantOrder(uid ?? undefined)),
    [moved, uid],
  );

  /** As one text, which stays the same as long as everybody stays in place. */
  const places = useWorkspaceValue((snapshot: WorkspaceSnapshot) => {
    const listed = bots.map(({ id, roleKind, primaryChatId, updatedAt }) => {
      const chat = chatOf(snapshot, primaryChatId);
      const spoken = lastMessage(store.records.get(primaryChatId)?.turns)?.at;
      return {
        id,
        roleKind,
        pinned: chat?.pinned === true,
        time: spoken ?? chat?.updatedAt ?? updatedAt,
      };
    });
    const sorted = inSidebarOrder(listed, order);
    return sorted.map(({ id, pinned }) => `${pinned ? "+" : "-"}${id}`).join(" ");
  });

  return useMemo(() => {
    const known = new Map(bots.map((bot) => [bot.id, bot]));
    const marked = places.split(" ").filter(Boolean);
    const ids = marked.map((place) => place.slice(1));
    const keysOf = (mark: string) =>
      marked
        .filter((place) => place.startsWith(mark))
        .map((place) => `assistant:${place.slice(1)}`);
    const orderOf = (keys: readonly string[]): RowOrder => ({
      keys,
      moves: (entry) => (keys.includes(entry) ? entry : undefined),
      place: (entry, target, side) => {
        const now = movedBeside(ids, idOf(entry), idOf(target), side);
        writeAssistantOrder(uid ?? undefined, now);
        setMoved({ uid, order: now });
      },
    });
    // Pinned ones stay together.
    const orders = new Map(["+", "-"].map((mark) => [mark, orderOf(keysOf(mark))]));
    return marked.flatMap((place): AssistantRow[] => {
      const bot = known.get(place.slice(1));
      const own = ids.length > 1 ? orders.get(place.charAt(0)) : undefined;
      return bot ? [{ ...rowOf(bot, heights.active), gap: rowGap, order: own }] : [];
    });
  }, [bots, places, uid]);
}

/** Gives the sidebar its assistants. */
export function SidebarAssistantsProvider({ children }: { children: ReactNode }) {
  const { archivedBots, loadedUid, listFailed, chiefFailed } = useAssistants();
  const isEntitled = useWorkspaceValue(hasAgentEntitlement);
  const [isBannerOpen, setBannerOpen] = useState(false);
  const [measured, setMeasured] = useState<Readonly<Record<string, number>>>({});
  const rows = useOrderedRows(loadedUid);
  const hasFailed = listFailed || chiefFailed;
  const hasBanner = isBannerOpen && !isEntitled;

  const notes = useMemo(
    () => ({
      onHeight: (key: string, height: number) =>
        setMeasured((before) => (before[key] === height ? before : { ...before, [key]: height })),
      toggleBanner: () => setBannerOpen((isOpen) => !isOpen),
    }),
    [],
  );
  const value = useMemo<SidebarAssistants>(() => {
    const note = (key: string): AssistantRow => ({
      kind: "assistant",
      key,
      gap: 4,
      height: measured[key] ?? 24,
    });
    return {
      Row: AnyRow,
      Action: NewAssistant,
      notes: hasBanner ? [note(bannerKey)] : [],
      rows: hasFailed ? [...rows, note(failureKey)] : rows,
      archived: archivedBots.map((bot) => rowOf(bot, heights.archived)),
    };
  }, [hasBanner, hasFailed, measured, rows, archivedBots]);

  return (
    <SidebarAssistantsContext value={value}>
      <SidebarNotesContext value={notes}>{children}</SidebarNotesContext>
    </SidebarAssistantsContext>
  );
}

function NewAssistant({ tabIndex }: { tabIndex: 0 | -1 }) {
  const { t } = useTranslation();
  const { openEditor } = useAssistants();
  const { toggleBanner } = useContext(SidebarNotesContext);
  const isEntitled = useWorkspaceValue(hasAgentEntitlement);
  return (
    <IconButton
      icon="plus"
      label={t("assistants.new")}
      tabIndex={tabIndex}
      onClick={() => (isEntitled ? openEditor("new") : toggleBanner())}
    />
  );
}

function AnyRow(props: RowProps<AssistantRow>) {
  const { key } = props.row;
  const { bots, archivedBots } = useAssistants();
  if (key === bannerKey) return <BannerNote {...props} />;
  if (key === failureKey) return <FailureNote {...props} />;
  const active = bots.find((bot) => keyOf(bot) === key);
  if (active) return <ActiveAssistantRow {...props} bot={active} />;
  const archived = archivedBots.find((bot) => keyOf(bot) === key);
  return archived ? <ArchivedAssistantRow {...props} bot={archived} /> : null;
}
