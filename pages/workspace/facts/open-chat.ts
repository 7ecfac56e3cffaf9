/** The open chat, else what the composer holds for the next one. */
export function chatOrConfig<Chat, Config>(snapshot: {
  chat?: Chat | null;
  config: Config;
}): Chat | Config {
  return snapshot.chat ?? snapshot.config;
}

interface ChatViewSnapshot {
  chat?: { turns?: readonly unknown[] | null; turnCount?: number | null } | null;
  selected?: string | null;
  chatLoading?: boolean | null;
  chatLoadFailed?: boolean | null;
}

/** What the conversation shows before and without turns. */
export function chatViewState({ chat, selected, chatLoading, chatLoadFailed }: ChatViewSnapshot) {
  const hasLoadedTurns = (chat?.turns?.length ?? 0) > 0;
  const isSelected = !!selected;
  const knownCount = chat?.turnCount ?? chat?.turns?.length;
  const hasTurns = hasLoadedTurns || (isSelected && knownCount !== 0);
  const isPending = isSelected && (!chat || !!chatLoading || !!chatLoadFailed);
  return {
    hasTurns,
    loading: !hasLoadedTurns && isSelected && !!chatLoading,
    welcome: !hasTurns && !isPending,
  };
}
