import { createContext, useCallback, useContext, useEffect, useSyncExternalStore } from "react";
import { isSourceUrl, sourceAddress, sourceHostLabel } from "../../facts/links/source-labels.ts";
import type { SourceLabel } from "../../facts/links/source-labels.ts";
import type { SourceApi } from "../../facts/links/source-redirects.ts";
import {
  cachedSourceTitle,
  fetchSourceTitles,
  onSourceTitle,
} from "../../facts/links/source-titles.ts";
import { useTranslation } from "../../store/language.tsx";
import { useWorkspace, useWorkspaceValue } from "../../store/workspace-context.tsx";

/** Titles that the data of the turn around it tells, by address. */
export const SourceTitlesContext = createContext<ReadonlyMap<string, string>>(new Map());

const noSubscription = () => () => {};

/** The title of a source, and a better one as soon as it is known. */
export function useSourceTitle(label: string, address: string, chatId?: string): SourceLabel {
  const api: SourceApi | undefined = useWorkspace().store.api;
  const shownChat = useWorkspaceValue((snapshot) => snapshot.chat?.id);
  const chat = chatId ?? shownChat ?? "";
  const own = sourceHostLabel(label, address);
  const told = useContext(SourceTitlesContext).get(address);
  const isWanted = api !== undefined && !own.detail && told === undefined && isSourceUrl(address);

  const subscribe = useCallback(
    (listener: () => void) =>
      api && isWanted ? onSourceTitle(api, chat, address, listener) : noSubscription(),
    [api, isWanted, chat, address],
  );
  const found = useSyncExternalStore(subscribe, () => cachedSourceTitle(api, chat, address));
  const isMissing = isWanted && found === undefined;
  useEffect(() => {
    if (isMissing) void fetchSourceTitles(api, chat, address);
  }, [api, chat, address, isMissing]);

  const title = own.detail ? undefined : (told ?? found);
  return title === undefined ? own : sourceHostLabel(title, address);
}

/** A source in a list: its title over its address. */
export function WebSourceText({
  source,
}: {
  source: { url: string; label?: string | undefined; chatId?: string | undefined };
}) {
  const { t } = useTranslation();
  const { title } = useSourceTitle(source.label ?? "", source.url, source.chatId);
  return (
    <span className="menu-text">
      <span className="menu-label">{title}</span>
      <span className="menu-description">
        {sourceAddress(source.url) || t("source.addressUnavailable")}
      </span>
    </span>
  );
}
