import { groundingRedirectUrl, isGroundingRedirectHost } from "@zundra/protocol/addresses";
import { createContext, useContext, useEffect, useState } from "react";
import { resolveSourceUrl } from "../../facts/links/source-redirects.ts";
import type { SourceApi, SourceRedirects } from "../../facts/links/source-redirects.ts";
import { useWorkspace } from "../../store/workspace-context.tsx";

/** What the data of the turn around it tells of redirects. */
export const SourceRedirectsContext = createContext<SourceRedirects>(new Map());

/** The page that a link leads to, while it is being found out and after. */
export function useResolvedSourceUrl(address: string) {
  const api: SourceApi | undefined = useWorkspace().store.api;
  const known = useContext(SourceRedirectsContext);
  const [attempt, setAttempt] = useState(0);
  const [answer, setAnswer] = useState<{ to: string; url: string | undefined }>();

  const redirect = groundingRedirectUrl(address);
  const isAsked = redirect !== undefined && !known.has(redirect);
  const question = `${attempt} ${redirect}`;

  useEffect(() => {
    if (!isAsked) return undefined;
    let isCurrent = true;
    const ask = async () => {
      const url = await resolveSourceUrl(api, redirect, attempt > 0);
      if (isCurrent) setAnswer({ to: question, url });
    };
    void ask();
    return () => {
      isCurrent = false;
    };
  }, [api, isAsked, redirect, attempt, question]);

  const retry = () => setAttempt(attempt + 1);
  if (!isGroundingRedirectHost(address)) return { url: address, pending: false, retry };
  if (!isAsked) return { url: redirect && known.get(redirect), pending: false, retry };
  const isAnswered = answer?.to === question;
  return { url: isAnswered ? answer.url : undefined, pending: !isAnswered, retry };
}
