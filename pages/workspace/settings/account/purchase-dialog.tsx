import type { BillingOffer } from "@zundra/protocol/records/billing";
import { useState } from "react";
import { Icon } from "../../kit/icons/icon.tsx";
import { SettingsRow } from "../../kit/settings-rows.tsx";
import { TitledDialog } from "../../kit/titled-dialog.tsx";
import { turnTabs } from "../../kit/turn-tabs.ts";
import { useTranslation } from "../../store/language.tsx";
import { useWorkspace } from "../../store/workspace-context.tsx";
import { formatCredits, formatPrice, formatStorage } from "./billing-figures.ts";
import type { BillingState } from "./billing-state.ts";
import type { Purchase } from "./use-purchase.ts";
import "./purchase-dialog.css";

export type PurchaseKind = "plans" | "credits" | "storage";

const texts = {
  plans: { title: "billing.subscription", note: "billing.creditRefresh" },
  credits: { title: "billing.addCredits", note: "billing.creditsNeverExpire" },
  storage: { title: "settings.addStorage", note: "billing.storageAddonNote" },
} as const;

interface PurchaseDialogProps {
  kind: PurchaseKind;
  billing: BillingState | undefined;
  purchase: Purchase;
  onClose: () => void;
}

/** What can be bought. Paying itself happens in the browser. */
export function PurchaseDialog({ kind, billing, purchase, onClose }: PurchaseDialogProps) {
  const { t } = useTranslation();
  const { isBusy, hasFailed } = purchase;
  const { catalog, catalogError = false } = billing ?? {};
  const isAvailable = catalog?.available === true;
  const isLoading = !catalog && !catalogError;
  return (
    <TitledDialog
      title={t(texts[kind].title)}
      className="dialog billing-purchase-dialog"
      isBusy={isBusy || isLoading}
      isStuck={isBusy}
      onClose={onClose}
    >
      {hasFailed && (
        <p className="prompt-error" role="alert">
          {t("billing.unavailable")}
        </p>
      )}
      {isLoading && <output>{t("tools.loading")}</output>}
      {!isLoading && !isAvailable && !hasFailed && <p>{t("billing.unavailable")}</p>}
      {isAvailable && (
        <>
          {kind === "plans" ? (
            <Plans offers={catalog.offers} purchase={purchase} />
          ) : (
            <Packs
              offers={catalog.offers.filter((offer) => offer.kind === kind)}
              purchase={purchase}
            />
          )}
          <p className="settings-note">{t(texts[kind].note)}</p>
        </>
      )}
    </TitledDialog>
  );
}

interface OffersProps {
  offers: readonly BillingOffer[];
  purchase: Purchase;
}

const periods = ["month", "year"] as const;
const periodTexts = { month: "billing.monthly", year: "billing.yearly" } as const;

function Plans({ offers, purchase }: OffersProps) {
  const { t } = useTranslation();
  const [chosen, setChosen] = useState<(typeof periods)[number]>("month");
  const plans = offers.filter(({ kind }) => kind === "membership");
  const offered = periods.filter((period) => plans.some(({ interval }) => interval === period));
  const shown = offered.includes(chosen) ? chosen : offered[0];
  return (
    <>
      {offered.length > 1 && (
        <div>
          {" "}
          <div className="segmented" role="tablist" aria-label={t("billing.subscription")}>
            {offered.map((period) => (
              <button
                key={period}
                type="button"
                role="tab"
                aria-selected={period === shown}
                tabIndex={period === shown ? 0 : -1}
                onClick={() => setChosen(period)}
                onKeyDown={turnTabs}
              >
                {t(periodTexts[period])}
              </button>
            ))}
          </div>
        </div>
      )}
      <div className="plan-cards">
        {plans
          .filter(({ interval }) => interval === shown)
          .map((plan, index) => (
            <PlanCard key={plan.sku} plan={plan} isFirst={index === 0} purchase={purchase} />
          ))}
      </div>
    </>
  );
}

function PlanCard({
  plan,
  isFirst,
  purchase,
}: {
  plan: BillingOffer;
  isFirst: boolean;
  purchase: Purchase;
}) {
  const { snapshot } = useWorkspace();
  const { t, locale } = useTranslation();
  const current = snapshot.identity.entitlements?.planId;
  const isCurrent = plan.sku === current;
  const { sku, name, interval, credits, storageBytes } = plan;
  const benefits = [
    credits !== undefined &&
      t("billing.monthlyCredits", { credits: formatCredits(credits, locale) }),
    storageBytes !== undefined &&
      t("billing.cloudStorage", { storage: formatStorage(storageBytes, locale) }),
  ].filter((benefit) => benefit !== false);
  const isSuggested = isFirst && (current === undefined || current === "free");
  return (
    <section className="plan-card" data-current={isCurrent || undefined}>
      <h3>{sku.startsWith("pro_") ? "Zundra Pro" : name}</h3>
      <p className="plan-price">
        <strong>{formatPrice(plan, locale)}</strong>
        {t(interval === "year" ? "billing.perYear" : "billing.perMonth")}
      </p>
      <ul>
        {benefits.map((benefit) => (
          <li key={benefit}>
            <Icon name="check" />
            {benefit}
          </li>
        ))}
      </ul>
      <button
        type="button"
        className={isSuggested ? "button primary" : "button"}
        disabled={isCurrent || purchase.isBusy}
        onClick={() => void purchase.buy(sku)}
      >
        {t(isCurrent ? "billing.currentPlan" : "billing.choosePlan")}
      </button>
    </section>
  );
}

function Packs({ offers, purchase }: OffersProps) {
  const { t, locale } = useTranslation();
  return (
    <div className="card">
      {offers.map((offer) => {
        const { kind, sku, credits = 0, storageBytes = 0, interval } = offer;
        const isStorage = kind === "storage";
        const title = isStorage
          ? formatStorage(storageBytes, locale)
          : t("billing.creditPack", { count: formatCredits(credits, locale) });
        return (
          <SettingsRow
            key={sku}
            name={title}
            title={title}
            description={formatPrice(offer, locale) + (interval ? t("billing.perMonth") : "")}
            control={
              <button
                type="button"
                className="button"
                disabled={purchase.isBusy}
                onClick={() => void purchase.buy(sku)}
              >
                {t(isStorage ? "settings.addStorage" : "billing.buyCredits")}
              </button>
            }
          />
        );
      })}
    </div>
  );
}
