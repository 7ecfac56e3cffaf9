import { isRecord } from "@zundra/protocol/values";
import { useCallback, useEffect, useState } from "react";
import { usePersonalBotsApi, useSignedInUid } from "../../kit/assistants/assistants-context.ts";
import { useTranslation } from "../../store/language.tsx";
import { useWorkspace } from "../../store/workspace-context.tsx";
import { readBothStorages, writeBothStorages } from "../remembered.ts";

const keyFor = (...parts: string[]) => ["zundra.calendar.account", ...parts].join(".");

/** False for an address that would lead the user's calendar to somebody else. */
export function isOwnFeed(url: string | undefined, host: string | undefined): url is string {
  const [start, end] = [`https://${host}/v1/cal/`, ".ics"];
  const token = url?.slice(start.length, -end.length) ?? "";
  return host !== undefined && url === start + token + end && /^[\w-]{43}$/.test(token);
}

/** The service tells the address once; whoever has forgotten it needs another. */
const isForgotten = (error: unknown): boolean =>
  isRecord(error) &&
  [error.code, error.message].some((text) =>
    /\b409\b|calendar_feed_already_exists/i.test(String(text)),
  );

/** The private address under which calendar programs read what an assistant has planned. */
export function useCalendarFeed(botId: string) {
  const { store } = useWorkspace();
  const { t } = useTranslation();
  const api = usePersonalBotsApi();
  const uid = useSignedInUid();
  const host = store.api?.workspaceCloud?.service?.calendarHost;
  const [address, setAddress] = useState("");
  const [isAvailable, setAvailable] = useState(false);
  const [hasFailed, setFailed] = useState(false);
  const key = keyFor(uid ?? "local", botId);

  useEffect(() => {
    let isWanted = true;
    const look = async () => {
      const info = await api?.calendarInfo?.(botId);
      if (!isWanted || !info?.available) return;
      setAvailable(true);
      setAddress(readBothStorages(key) || readBothStorages(keyFor(botId)));
    };
    look().catch(() => isWanted && setFailed(true));
    return () => {
      isWanted = false;
    };
  }, [api, botId, key]);

  const ask = useCallback(
    async (rotate: boolean) => {
      const answer = await api?.calendarFeed?.(botId, rotate);
      const url = answer?.url;
      if (!isOwnFeed(url, host)) throw new Error(t("local.assistants.calendarRefused"));
      writeBothStorages(key, url);
      setAddress(url);
      setAvailable(true);
      return url;
    },
    [t, api, botId, host, key],
  );
  return {
    isAvailable,
    hasFailed,
    obtain: async (): Promise<string> =>
      address ||
      ask(false).catch((error: unknown) => {
        if (!isForgotten(error)) throw error;
        return ask(true);
      }),
    /** Ends the old address, and with it every calendar that uses it. */
    reset: () => ask(true),
  };
}
