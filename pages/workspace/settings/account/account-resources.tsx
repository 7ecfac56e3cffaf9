import type { EntitlementSummary } from "@zundra/protocol/entitlements";
import { type ReactNode, useId } from "react";
import { useAccountProfile } from "../../kit/account/account-profile.ts";
import { Progress } from "../../kit/page-pieces.tsx";
import { useTranslation } from "../../store/language.tsx";
import { useWorkspace } from "../../store/workspace-context.tsx";
import { formatCredits, formatStorage, percentOf, storageParts } from "./billing-figures.ts";
import type { PurchaseKind } from "./purchase-dialog.tsx";
import type { useBilling } from "./use-billing.ts";
import "./account-resources.css";

interface AccountResourcesProps {
  billing: ReturnType<typeof useBilling>;
  offer: ((kind: PurchaseKind) => void) | undefined;
}

/** What is left of credits and of the room for files. */
export function AccountResources({ billing, offer }: AccountResourcesProps) {
  const { store } = useWorkspace();
  const { t } = useTranslation();
  const { credits } = useAccountProfile();
  const hasStorage = store.api?.cloudStorage?.status !== undefined;
  if (!credits && !hasStorage) return null;
  const more = (kind: PurchaseKind, label: string) =>
    offer && (
      <button type="button" className="button" aria-haspopup="dialog" onClick={() => offer(kind)}>
        {label}
      </button>
    );
  return (
    <div className="account-resources">
      {credits && (
        <Resource
          id="zundra-credits"
          title={t("billing.credits")}
          actions={more("credits", t("billing.addCredits"))}
        >
          <CreditFigures credits={credits} />
        </Resource>
      )}
      {hasStorage && (
        <Resource
          id="zundra-storage"
          title={t("billing.storageTitle")}
          actions={
            <>
              {billing.state?.storageError && (
                <button type="button" className="button quiet" onClick={billing.retry}>
                  {t("common.retry")}
                </button>
              )}
              {more("storage", t("settings.addStorage"))}
            </>
          }
        >
          <StorageFigures state={billing.state} />
        </Resource>
      )}
    </div>
  );
}

interface ResourceProps {
  id: string;
  title: string;
  actions: ReactNode;
  children: ReactNode;
}

function Resource({ id, title, actions, children }: ResourceProps) {
  const titleId = useId();
  return (
    <section id={id} className="account-resource" aria-labelledby={titleId}>
      <header>
        <h3 id={titleId}>{title}</h3>
        <span className="account-resource-actions">{actions}</span>
      </header>
      {children}
    </section>
  );
}

const buckets = [
  ["welcome", "billing.welcome", "general.welcomeCreditsTitle"],
  ["subscription", "billing.subscription", "general.subscriptionCreditsTitle"],
  ["addon", "billing.addon", "general.addonCreditsTitle"],
] as const;

function CreditFigures({ credits }: { credits: EntitlementSummary["credits"] }) {
  const { t, locale } = useTranslation();
  const expiryOf = (name: (typeof buckets)[number][0]) => {
    const bucket = credits.buckets[name];
    if (!bucket) return t("general.creditsUnavailable");
    const time = Date.parse(bucket.expiresAt ?? "");
    if (Number.isNaN(time)) return name === "addon" ? t("general.creditsNeverExpires") : "";
    const date = new Date(time).toLocaleDateString(locale, { dateStyle: "medium" });
    return t(name === "subscription" ? "general.creditsResets" : "general.creditsExpires", {
      date,
    });
  };
  return (
    <>
      <p className="resource-figure">
        <strong>{formatCredits(credits.balance, locale)}</strong> {t("billing.availableCredits")}
      </p>
      <p className="resource-lines-head">{t("billing.remainingGranted")}</p>
      <dl className="resource-lines">
        {buckets.map(([name, label, title]) => {
          const bucket = credits.buckets[name];
          const hint = [t(title), expiryOf(name)].filter(Boolean).join(" · ");
          return (
            <div key={name}>
              <dt>{t(label)}</dt>
              <dd>
                <span
                  // oxlint-disable-next-line jsx-a11y/no-noninteractive-tabindex -- its tooltip opens with the focus, too
                  tabIndex={0}
                  data-tooltip={hint}
                >
                  {bucket
                    ? `${formatCredits(bucket.balance, locale)} / ${formatCredits(bucket.totalGranted, locale)}`
                    : "—"}
                </span>
              </dd>
            </div>
          );
        })}
      </dl>
    </>
  );
}

function StorageFigures({ state }: { state: ReturnType<typeof useBilling>["state"] }) {
  const { snapshot } = useWorkspace();
  const { t, locale } = useTranslation();
  const { plan } = useAccountProfile();
  const { storage, storageError, catalog } = state ?? {};
  const size = (bytes: number) => formatStorage(bytes, locale);
  if (!storage) {
    return storageError ? (
      <p className="settings-error" role="alert">
        {t("settings.storageLoadFailed")}
      </p>
    ) : (
      <p className="resource-figure">{t("tools.loading")}</p>
    );
  }
  const { usedBytes, quotaBytes, readOnly } = storage;
  const percent = percentOf(usedBytes, quotaBytes);
  const parts = storageParts(quotaBytes, catalog, snapshot.identity.entitlements);
  const lines = parts && [
    [
      parts.isFree
        ? t("billing.freePlanStorage")
        : t("billing.planStorage", { plan: plan.replace(/^Zundra /, "") }),
      parts.includedBytes,
    ] as const,
    [
      t("billing.additionalStorage"),
      parts.additionalBytes,
      t("billing.storageExtrasHint"),
    ] as const,
  ];
  return (
    <>
      <p className="resource-figure">
        <strong>{size(usedBytes)}</strong> {t("billing.usedOfTotal", { total: size(quotaBytes) })}
      </p>
      {percent !== undefined && (
        <div data-tone={percent >= 100 ? "danger" : percent >= 90 ? "warning" : undefined}>
          <Progress isMeter label={t("billing.storageTitle")} value={percent} />
        </div>
      )}
      {lines && (
        <dl className="resource-lines">
          {lines.map(([label, bytes, hint]) => (
            <div key={label}>
              <dt>{label}</dt>
              <dd>
                <span
                  // oxlint-disable-next-line jsx-a11y/no-noninteractive-tabindex -- its tooltip opens with the focus, too
                  tabIndex={hint ? 0 : undefined}
                  data-tooltip={hint}
                >
                  {size(bytes)}
                </span>
              </dd>
            </div>
          ))}
        </dl>
      )}
      {readOnly && <output className="settings-error">{t("settings.storagePaused")}</output>}
      {storageError && (
        <p className="settings-error" role="alert">
          {t("settings.storageLoadFailed")}
        </p>
      )}
    </>
  );
}
