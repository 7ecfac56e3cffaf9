import { errorMarker } from "@zundra/protocol/error-markers";
import type { DraftChanges, SavedDraft } from "@zundra/protocol/records/drafts";
import type { DraftNews, WorkspaceApi } from "../../workspace/store/workspace-api.ts";
import type { CloudAccount, FacadeContext } from "../facade-context.ts";
import { belongsToChat, type DraftCell, messageOf, recoveredKey } from "./draft-cells.ts";
import { DraftSync } from "./draft-sync.ts";
import { OldDrafts } from "./old-drafts.ts";
import { SyncLoop } from "./sync-loop.ts";
import { WindowDrafts } from "./window-drafts.ts";

/** Among the fields of the window's drafts: under which name it writes to the service. */
const originField = "cloud:origin";

/** Between news from the service and looking at them, in milliseconds. */
const newsPause = 80;

/** The drafts of the window that are read, and how they are kept the same as elsewhere. */
interface Shared {
  account: CloudAccount;
  drafts: WindowDrafts;
  sync: DraftSync;
  loop: SyncLoop;
  /** To be saved with the next edit. */
  origin: string | undefined;
}

const isLasting = (error: unknown) =>
  ["draft_limit", "draft_request_too_large"].includes(String((error as { code?: unknown }).code));

/**
 * What is typed is saved by the main process, edit by edit. From there it follows the user: the draft of a
 * chat is the same on all devices, and those of new chats stand among the saved ones.
 */
export function draftsGroup(context: FacadeContext): Pick<WorkspaceApi, "drafts"> {
  const { host, account, signedIn, events, emit, configuration, onAccount, onDispose } = context;
  const kept = host.drafts;
  if (!kept?.load || !kept.save) return {};
  const listeners = new Set<(news: readonly DraftNews[]) => void>();
  const restoring = new Set<(key: string) => void>();
  let shared: Shared | undefined;
  let saving: Promise<unknown> | undefined;

  const tell = (news: readonly DraftNews[]) => {
    const usable = news.map(({ key, entry }) => ({ key, entry: entry && withAvailability(entry) }));
    for (const listener of listeners) listener(usable);
  };

  const share = (from: CloudAccount, drafts: WindowDrafts, origin: string): Shared => {
    const sync = new DraftSync({ account: from, origin, drafts, onNews: tell });
    const old = new OldDrafts(from, drafts);
    const loop = new SyncLoop(
      async () => {
        const { features } = await configuration.read();
        from.ensureCurrent();
        if (features?.draftPatch) await sync.run();
        else {
          const news = await old.sync();
          if (news.length > 0) tell(news);
        }
      },
      {
        isOnline: () => from.isCurrent() && from.client.isOnline,
        isLasting,
        onSuccess: () => emit({ type: "draft-sync-state", state: "synced" }),
        onProblem: (error) =>
          emit({
            type: "draft-sync-state",
            state: "unavailable",
            message: errorMarker(isLasting(error) ? "draft-limit" : "draft-sync"),
          }),
      },
    );
    from.onEnd(() => {
      loop.dispose();
      if (shared?.loop === loop) shared = undefined;
    });
    return { account: from, drafts, sync, loop, origin: undefined };
  };

  /** The user leaves, and may go on elsewhere in the next moment. */
  const leave = () => {
    shared?.sync.keep().catch(() => undefined);
    shared?.loop.flush().catch(() => undefined);
  };
  const comeOnline = () => void shared?.loop.flush().catch(() => undefined);
  const goOffline = () => shared?.loop.pause();
  const heard = {
    pagehide: leave,
    visibilitychange: leave,
    online: comeOnline,
    offline: goOffline,
  };
  for (const [type, listener] of Object.entries(heard)) events.addEventListener(type, listener);
  onDispose(() => {
    for (const [type, listener] of Object.entries(heard))
      events.removeEventListener(type, listener);
    leave();
    listeners.clear();
    restoring.clear();
  });
  context.beforeSignOut(async () => shared?.loop.flush());
  context.beforeLeaving(() => {
    shared?.loop.flush().catch(() => undefined);
    return saving ?? Promise.resolve();
  });
  onAccount(({ client }) => {
    client.onChange(({ type }) => {
      if (type === "workspace" || type === "reconnected") shared?.loop.schedule(newsPause);
    });
  });
  const unfollow = kept.onRestore?.((key) => restoring.forEach((listener) => listener(key)));
  onDispose(() => unfollow?.());

  /** What other devices have, and no window of this one. */
  const fromElsewhere = async (own: readonly SavedDraft[]): Promise<DraftCell[]> => {
    const cells = (await shared?.sync.cells()) ?? [];
    const here = new Set(own.map(rowOf));
    return cells.filter((cell) => {
      const row = savedDraft("", cell);
      const isListed = row && cell.entry && !belongsToChat(cell.entry) && messageOf(cell.entry);
      return isListed && !here.has(rowOf(row));
    });
  };

  return {
    drafts: {
      ...kept,
      async load() {
        const from = signedIn();
        const saved = (await kept.load?.()) ?? null;
        if (!from?.isCurrent()) return saved;
        const { [originField]: known, ...fields } = saved?.fields ?? {};
        const origin = known ? String(JSON.parse(known)) : crypto.randomUUID();
        shared?.loop.dispose();
        shared = share(from, new WindowDrafts(saved), origin);
        if (!known) shared.origin = origin;
        shared.loop.schedule(newsPause);
        return saved && { ...saved, fields };
      },
      save(changes: DraftChanges) {
        const { drafts, loop, origin } = shared ?? {};
        drafts?.edited(changes);
        loop?.schedule();
        const fields = { ...changes.fields, [originField]: JSON.stringify(origin) };
        const saved = kept.save!(shared && origin ? { ...changes, fields } : changes);
        saving = saved;
        if (shared && origin) void originSaved(shared, saved);
        return saved;
      },
      async list() {
        const { uid } = account();
        const own = (await kept.list?.()) ?? [];
        const others = (await fromElsewhere(own)).flatMap((cell) => savedDraft(uid, cell) ?? []);
        const rows = new Map([...others, ...own].map((row) => [rowOf(row), row]));
        return [...rows.values()].toSorted((a, b) => (a.updatedAt < b.updatedAt ? 1 : -1));
      },
      async open(owner, key) {
        if (owner !== account().uid) return kept.open!(owner, key);
        const cells = (await shared?.sync.cells()) ?? [];
        const cell = cells.find((each) => each.entry && recoveredKey(each) === key);
        if (!cell?.entry) throw new Error("This saved draft is unavailable.");
        await shared?.sync.adopt(key, cell);
        tell([{ key, entry: { ...cell.entry, key, selected: null, stagedChatId: null } }]);
        for (const listener of restoring) listener(key);
        return true;
      },
      onChange(listener) {
        listeners.add(listener);
        return () => void listeners.delete(listener);
      },
      onRestore(listener) {
        restoring.add(listener);
        return () => void restoring.delete(listener);
      },
    },
  };
}

async function originSaved(shared: Shared, saving: Promise<{ saved: boolean }>): Promise<void> {
  const answer = await saving.catch(() => undefined);
  if (answer?.saved) shared.origin = undefined;
}

/** Two rows that read the same are one draft. */
const rowOf = ({ chatId, text, attachmentNames }: SavedDraft) =>
  JSON.stringify([chatId, text, attachmentNames]);

function savedDraft(owner: string, cell: DraftCell): SavedDraft | undefined {
  const { entry, updatedAt } = cell;
  return entry
    ? {
        owner,
        key: recoveredKey(cell),
        chatId: entry.selected,
        text: entry.draft.slice(0, 160),
        attachmentNames: entry.attachments.map(({ name }) => name),
        updatedAt,
      }
    : undefined;
}

/** Files that lie with the cloud are there on every device. */
const withAvailability = (entry: NonNullable<DraftNews["entry"]>) => ({
  ...entry,
  attachments: entry.attachments.map((file) =>
    file.path.startsWith("zundra-attachment:") ? file : { ...file, unavailable: true },
  ),
});
