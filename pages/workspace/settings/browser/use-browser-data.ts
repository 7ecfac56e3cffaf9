import { useEffect, useEffectEvent, useMemo, useState } from "react";
import { NewestRequest } from "../../store/newest-request.ts";
import { useWorkspace } from "../../store/workspace-context.tsx";
import {
  type BrowserData,
  type BrowserReading,
  cachedBrowserData,
  readBrowserData,
} from "./browser-sites.ts";

/** How often the page looks whether a check of a login has ended, in milliseconds. */
const interval = 5000;

const nothing: BrowserData = { sites: [], accounts: [] };

interface BrowserDataView extends BrowserData {
  isLoading: boolean;
  hasFailed: boolean;
  /** Reads it anew, and says when that fails. */
  reload: () => Promise<void>;
}

/** What the built-in browser keeps, as long as the page shows it. */
export function useBrowserData(): BrowserDataView {
  const api = useWorkspace().store.api?.browser;
  const [data, setData] = useState(() => api && cachedBrowserData(api));
  const [isLoading, setLoading] = useState(data === undefined);
  const [hasFailed, setFailed] = useState(false);
  const requests = useMemo(() => new NewestRequest(), []);

  const take = ({ data: next, isWhole }: BrowserReading, isSilent: boolean) => {
    setData(next);
    setLoading(false);
    if (!isSilent) setFailed(!isWhole);
  };
  const takeLater = useEffectEvent(take);
  useEffect(() => {
    if (!api) return undefined;
    const look = async (isSilent = true) => {
      const isNewest = requests.begin();
      const reading = await readBrowserData(api);
      if (isNewest()) takeLater(reading, isSilent);
    };
    const lookAgain = () => void look();
    const timer = setInterval(
      () => document.visibilityState === "visible" && lookAgain(),
      interval,
    );
    window.addEventListener("focus", lookAgain);
    void look(cachedBrowserData(api) !== undefined);
    return () => {
      clearInterval(timer);
      window.removeEventListener("focus", lookAgain);
      requests.overtake();
    };
  }, [api, requests]);

  const reload = async () => {
    if (!api) return;
    setLoading(true);
    setFailed(false);
    const isNewest = requests.begin();
    const reading = await readBrowserData(api);
    if (isNewest()) take(reading, false);
  };
  return { ...(data ?? nothing), isLoading, hasFailed, reload };
}
