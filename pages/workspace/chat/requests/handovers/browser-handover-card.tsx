import { parseAddress } from "@zundra/protocol/addresses";
import type { BrowserHandover, HandoverDecision } from "@zundra/protocol/records/browser";
import { useEffect, useState } from "react";
import {
  browserHandoverTarget,
  type HandoverTarget,
} from "../../../store/handovers/handover-target.ts";
import { useTranslation } from "../../../store/language.tsx";
import { useWorkspace } from "../../../store/workspace-context.tsx";
import { type HandoverAction, HandoverTray } from "./handover-tray.tsx";

const titles: Readonly<Record<string, string>> = {
  login_required: "browser.loginRequired",
  verification_required: "browser.verificationRequired",
  payment_handover: "browser.paymentRequired",
  user_takeover: "browser.userControl",
};

/** What the page's place is called, by where it is. */
const places = {
  native: {
    text: "browser.useCanvas",
    show: "browser.showCanvas",
    pay: "browser.payInCanvas",
  },
  extension: {
    text: "browser.useBrowserTab",
    show: "browser.showBrowserTab",
    pay: "browser.payInBrowserTab",
  },
} as const;

/** Nothing until it is known. */
function useTarget({ id, deviceId }: BrowserHandover): HandoverTarget | undefined {
  const { store } = useWorkspace();
  const [found, setFound] = useState<{ key: string; target: HandoverTarget }>();
  const key = `${id} ${deviceId ?? ""}`;
  useEffect(() => {
    let isShown = true;
    if (!store.api) return undefined;
    browserHandoverTarget(store.api, { deviceId }).then(
      (target) => isShown && setFound({ key, target }),
      () => isShown && setFound({ key, target: "remote" }),
    );
    return () => {
      isShown = false;
    };
  }, [store, key, deviceId]);
  return found?.key === key ? found.target : undefined;
}

/** A page waits until its user has signed in, paid, or said yes to what can't be undone. */
export function BrowserHandoverCard({ card }: { card: BrowserHandover }) {
  const { t } = useTranslation();
  const { store, snapshot } = useWorkspace();
  const { id, url, reason, summary, deviceId, deviceName } = card;
  const target = useTarget(card);
  if (!target) return null;
  const place = target === "remote" ? undefined : places[target];
  const host = parseAddress(url)?.hostname ?? "";
  const isPayment = reason === "payment_handover";
  const isApproval = !(reason in titles);

  const text = () => {
    if (isApproval) return summary;
    if (place) return t(place.text, { host });
    const known = snapshot.devices?.find((device) => device.deviceId === deviceId)?.deviceName;
    return t("browser.finishOnDevice", { device: deviceName || known || t("devices.computer") });
  };
  const answer = (decision: HandoverDecision) => async () => {
    if (await store.handovers.answerBrowserHandover(id, decision)) return undefined;
    const isUnfinished = decision === "continue" && !isApproval;
    return t(isUnfinished ? "browser.finishVerification" : "browser.handoverFailed");
  };
  const show = async () =>
    (await store.handovers.revealBrowserHandover(card))
      ? undefined
      : t("browser.handoverUnavailable");

  const actions: HandoverAction[] = [{ label: t("common.cancel"), act: answer("cancel") }];
  if (place) {
    const label = t(isPayment ? place.pay : place.show);
    actions.push({ label, isMain: isPayment, act: show });
  }
  if (!isPayment) {
    const label = t(isApproval ? "browser.approveAction" : "browser.continue");
    actions.push({ label, isMain: true, act: answer("continue") });
  }
  return (
    <HandoverTray
      icon="globe"
      title={t(titles[reason] ?? "browser.approvalRequired", { host })}
      text={text()}
      actions={actions}
      failure={t("browser.handoverFailed")}
    />
  );
}
