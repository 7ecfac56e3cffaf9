import type { GoogleUsageRecord } from "@zundra/protocol/records/google-account";
import { useEffect, useEffectEvent, useRef, useState } from "react";
import { assistantErrorText } from "../../../facts/errors/assistant-error-text.ts";
import { useTranslation } from "../../../store/language.tsx";
import {
  cachedGoogleUsage,
  forgetGoogleUsage,
  keepGoogleUsage,
  needsGoogleUsageRefresh,
} from "./google-usage.ts";
import type { GoogleAccount } from "./use-google-account.ts";

interface ShownUsage {
  /** Of which account, and of which settings, it tells. */
  of: string;
  usage?: GoogleUsageRecord | undefined;
  isLoading: boolean;
  error: string;
}

/** What is left of the plan. It is read while somebody looks at it, since that takes the engine some seconds. */
export function useGoogleUsage(
  { group, subscription, isUsable }: GoogleAccount,
  isExpanded: boolean,
) {
  const { t } = useTranslation();
  const email = isUsable ? (subscription.email ?? "").trim().toLowerCase() : "";
  const told = isUsable ? subscription.usage : undefined;
  const of = JSON.stringify([isUsable, email, told?.checkedAt]);
  const first = () => ({
    of,
    usage: isUsable ? cachedGoogleUsage(email, told) : undefined,
    isLoading: false,
    error: "",
  });
  const [shown, setShown] = useState<ShownUsage>(first);
  if (shown.of !== of) setShown(first());
  /** Only the answer to the newest question counts. */
  const asked = useRef(0);

  const refresh = async (force = false) => {
    if (!group?.usage || !isUsable) return;
    asked.current += 1;
    const question = asked.current;
    const show = (change: Partial<ShownUsage>) => {
      if (question === asked.current) {
        setShown((before) => (before.of === of ? { ...before, ...change } : before));
      }
    };
    const isOld = needsGoogleUsageRefresh(shown.usage);
    show({ isLoading: true, error: "", ...(isOld && { usage: undefined }) });
    try {
      const usage = await group.usage(force ? { force } : undefined);
      if (needsGoogleUsageRefresh(usage)) {
        forgetGoogleUsage(email);
        show({ usage: undefined, isLoading: false, error: t("general.usageUnavailable") });
        return;
      }
      keepGoogleUsage(email, usage);
      show({ usage, isLoading: false });
    } catch (failure) {
      show({ isLoading: false, error: assistantErrorText(failure, t) });
    }
  };

  const look = useEffectEvent((wanted: string) => {
    if (wanted === shown.of && needsGoogleUsageRefresh(shown.usage))
      void refresh(told !== undefined);
  });
  useEffect(() => {
    if (isUsable && isExpanded) look(of);
  }, [isUsable, isExpanded, of]);

  return { ...shown, refresh };
}
