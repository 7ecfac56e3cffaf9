import { changedFileCounts } from "@zundra/protocol/changed-files";
import type { TurnRecord } from "@zundra/protocol/records/turn";
import { useEffect, useMemo, useRef, useState } from "react";
import { HandoverReceipts } from "../requests/handovers/handover-receipts.tsx";
import { useAssistantThread } from "../../kit/assistants/thread-context.ts";
import { KeptUntilPainted } from "../../kit/kept-until-painted.ts";
import { chatViewState } from "../../facts/open-chat.ts";
import { RenderBoundary } from "../../kit/render-boundary.tsx";
import { useTranslation } from "../../store/language.tsx";
import { offlineActionText, offlineProjectOf } from "../../store/projects/offline-project.ts";
import { isReadOnlyShare } from "../../store/share-runtime.ts";
import { turnKeyOf } from "../../store/turn-keys.ts";
import { useWorkspace, WhileChatIsOpen } from "../../store/workspace-context.tsx";
import { disposeEmbedScope } from "../../content/embeds/embed-scope.ts";
import { ChatFactsContext, useFactsOf } from "./chat-facts.ts";
import { FollowBottomContext } from "./follow-bottom.ts";
import type { MessageEditing } from "./message/message-editing.ts";
import { RestoreConflictDialog } from "./restore-conflict-dialog.tsx";
import { SharedConflictDialog } from "./shared-conflict-dialog.tsx";
import { TurnScrubber } from "./scrubber/turn-scrubber.tsx";
import { BeforeGrowth } from "./scroll/before-growth.ts";
import { LatestButton } from "./scroll/latest-button.tsx";
import { useConversationScroll } from "./scroll/use-conversation-scroll.ts";
import { LateTurn } from "./turn/late-turn.tsx";
import { TurnAnnouncer } from "./turn/turn-announcer.tsx";
import { TurnBoundary } from "./turn/turn-boundary.tsx";
import { TurnView } from "./turn/turn-view.tsx";
import { useDrawnTurns } from "./use-drawn-turns.ts";
import { WelcomeBlock } from "./welcome/welcome-block.tsx";
import "./conversation.css";

const noTurns: readonly TurnRecord[] = [];

/** So many of the newest turns are drawn wherever one reads, and so many around one that is gone to. */
const drawnAtOnce = { newest: 200, around: 5 };

const countsOfTurns = new WeakMap<readonly TurnRecord[], ReadonlyMap<string, number>>();

/** Counted once in each state of a chat, also when one comes back to it. */
function changedFilesOf(turns: readonly TurnRecord[]): ReadonlyMap<string, number> {
  const counts = countsOfTurns.get(turns) ?? changedFileCounts(turns);
  countsOfTurns.set(turns, counts);
  return counts;
}

interface Edited {
  chatId: string;
  turnId: string;
  index: number;
}

/** The turns of the open chat. */
export function ConversationView() {
  const { t } = useTranslation();
  const { store, snapshot } = useWorkspace();
  const { chat, restoreConflict } = snapshot;
  const ConflictDialog =
    restoreConflict?.kind === "bridge" ? SharedConflictDialog : RestoreConflictDialog;
  const { loading, welcome } = chatViewState(snapshot);
  const thread = useAssistantThread();
  const turns = chat?.turns ?? noTurns;
  const offline = chat && !thread ? offlineProjectOf(snapshot) : undefined;
  const isReadOnly = isReadOnlyShare(store);
  const lockTip = offline && offlineActionText(offline, snapshot.devices, t);
  const facts = useFactsOf(chat, { lockTip, isReadOnly });
  const box = useRef<HTMLElement>(null);
  // Whoever doesn't know the chat reads it from its beginning.
  const visibleTurns = isReadOnly ? turns.length : snapshot.visibleTurns;
  const { drawn, isFirst, isPainted } = useDrawnTurns(box, facts.id, turns.length, visibleTurns);
  const scroll = useConversationScroll(box, chat?.id, turns, drawn);
  const { setFollowing } = scroll;

  useEffect(() => () => disposeEmbedScope(store), [store]);

  useEffect(() => void store.sharedFolders.look(facts.id), [store, facts.id]);

  const [edited, setEdited] = useState<Edited>();
  const current = edited?.chatId === facts.id ? edited : undefined;
  const editing = useMemo<MessageEditing>(
    () => ({
      start: (turnId, index) => {
        setFollowing(false);
        setEdited({ chatId: facts.id, turnId, index });
      },
      cancel: () => setEdited(undefined),
      submitted: () => setFollowing(true),
    }),
    [facts.id, setFollowing],
  );

  // While the agent works nobody can undo anything, and each word would change the counts.
  const changedFiles = useMemo(
    () => (facts.isBusy ? undefined : changedFilesOf(turns)),
    [turns, facts.isBusy],
  );
  const firstShown = isReadOnly ? 0 : Math.max(0, turns.length - drawn);
  const shown = turns.slice(firstShown, firstShown + drawn);
  const lastTurn = turns.at(-1);
  const target = shown.findIndex(({ id }) => id === snapshot.turnTarget?.turnId);
  const isLate = (index: number) =>
    index < shown.length - drawnAtOnce.newest &&
    (target < 0 || Math.abs(index - target) > drawnAtOnce.around);
  return (
    <>
      <section
        ref={box}
        id="conversation"
        className={thread ? "conversation is-assistant-conversation" : "conversation"}
        aria-label={t("chat.conversation")}
        aria-busy={loading}
        // oxlint-disable-next-line jsx-a11y/no-noninteractive-tabindex -- so that keys scroll it
        tabIndex={0}
      >
        {loading && (
          <output className="conversation-loading">
            <span className="spinner" />
            {t("tools.loading")}
          </output>
        )}
        {welcome && (thread ? <thread.AssistantThreadIntro /> : <WelcomeBlock />)}
        {!isReadOnly && <BeforeGrowth chatId={facts.id} drawn={drawn} hold={scroll.holdPlace} />}
        <FollowBottomContext value={scroll.followBottom}>
          <div ref={scroll.content} id="messages" className="messages">
            {turns.length > visibleTurns && (
              <button
                type="button"
                id="loadEarlier"
                className="button load-earlier"
                onClick={scroll.loadEarlier}
              >
                {t("turn.loadEarlier")}
              </button>
            )}
            <KeptUntilPainted>
              <div key={facts.id} className="turns" data-first={isFirst || undefined}>
                <WhileChatIsOpen chatId={facts.id}>
                  <ChatFactsContext value={facts}>
                    {shown.map((turn, index) => (
                      <TurnBoundary key={turnKeyOf(turn)} turn={turn}>
                        {thread ? (
                          <thread.AssistantTurn
                            turn={turn}
                            isLast={turn === lastTurn}
                            earlier={turns[firstShown + index - 1]?.startedAt}
                          />
                        ) : (
                          <LateTurn turnId={turn.id} isLate={isLate(index)}>
                            <TurnView
                              turn={turn}
                              isLast={turn === lastTurn}
                              changedFiles={changedFiles?.get(turn.id) ?? 0}
                              editing={editing}
                              editedMessage={
                                current?.turnId === turn.id ? current.index : undefined
                              }
                            />
                          </LateTurn>
                        )}
                      </TurnBoundary>
                    ))}
                    {thread && <thread.AssistantQueuedMessages />}
                  </ChatFactsContext>
                </WhileChatIsOpen>
              </div>
            </KeptUntilPainted>
            <HandoverReceipts />
          </div>
        </FollowBottomContext>
      </section>
      <LatestButton
        key={facts.id}
        box={box}
        content={scroll.content}
        onFollow={() => {
          setFollowing(true);
          scroll.followBottom();
        }}
      />
      {thread && !isReadOnly && <thread.AssistantSelectionQuotePill containerRef={box} />}
      <RenderBoundary resetKey={turns}>
        {!thread && turns.length > 0 && (
          <TurnScrubber
            turns={turns}
            cwd={facts.cwd}
            activeTurnId={scroll.activeTurn ?? lastTurn?.id}
            isHeld={!isPainted}
            onSelectTurn={scroll.selectTurn}
            {...(!isReadOnly && { onBookmarkTurn: store.turns.bookmarkTurn })}
          />
        )}
        {lastTurn && <TurnAnnouncer key={`answer:${facts.id}`} turn={lastTurn} chatId={facts.id} />}
      </RenderBoundary>
      {restoreConflict && (
        <ConflictDialog
          conflict={restoreConflict}
          onResolve={(choice) => {
            if (choice !== "cancel") {
              editing.cancel();
              setFollowing(true);
            }
            void store.turns.resolveRestoreConflict(choice);
          }}
        />
      )}
    </>
  );
}
