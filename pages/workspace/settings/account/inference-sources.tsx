import { normalizeAccessOrder } from "@zundra/protocol/agents";
import type { GoogleBilling } from "@zundra/protocol/records/choices";
import { type DragEvent, type KeyboardEvent, useState } from "react";
import {
  chooseGeminiAccess,
  hasCredits,
  hasCustomKey,
  hasSubscription,
} from "../../facts/models/gemini-access.ts";
import { SettingsGroup } from "../../kit/settings-rows.tsx";
import { useTranslation } from "../../store/language.tsx";
import { isWebClient } from "../../store/page/is-web-client.ts";
import type { WorkspaceSnapshot } from "../../store/snapshot.ts";
import { useWorkspace } from "../../store/workspace-context.tsx";
import { usePreferences } from "../use-preferences.ts";
import { ApiKeySource } from "./api-key-source.tsx";
import { CreditsSource } from "./credits-source.tsx";
import { GoogleAccountSection } from "./google/google-account-section.tsx";
import { movedSource } from "./source-order.ts";

/** What can pay here. */
function offeredSources(
  { identity }: WorkspaceSnapshot,
  canHaveKey: boolean,
  hasGoogle: boolean,
): GoogleBilling[] {
  return [
    ...(hasGoogle ? (["google-subscription"] as const) : []),
    ...(canHaveKey ? (["google-api"] as const) : []),
    ...(identity.entitlements ? (["zundra-credits"] as const) : []),
  ];
}

const canPay: Readonly<Record<GoogleBilling, (snapshot: WorkspaceSnapshot) => boolean>> = {
  "google-subscription": hasSubscription,
  "google-api": hasCustomKey,
  "zundra-credits": hasCredits,
};

const names = {
  "google-subscription": "general.googleSubscription",
  "google-api": "general.keyTitle",
  "zundra-credits": "general.zundraCreditsTitle",
} as const;

/** The ways to pay for Gemini, in the order in which they are tried. */
export function InferenceSources() {
  const { store, snapshot } = useWorkspace();
  const { t } = useTranslation();
  const [dragged, setDragged] = useState<GoogleBilling>();
  const [target, setTarget] = useState<GoogleBilling>();
  const offered = offeredSources(
    snapshot,
    Boolean(store.api?.key?.set),
    // The program itself says where a plan can't be used.
    store.api?.googleAccount !== undefined || !isWebClient(store),
  );
  const isNamed = snapshot.settingsSection === "google-billing";
  const [isGoogleExpanded, setGoogleExpanded] = useState(isNamed);
  const [wasNamed, setWasNamed] = useState(isNamed);
  if (isNamed !== wasNamed) {
    setWasNamed(isNamed);
    if (isNamed) setGoogleExpanded(true);
  }
  const [preferences, change] = usePreferences();
  const order = normalizeAccessOrder(preferences.geminiAccessOrder);
  const isReady = (source: GoogleBilling) => canPay[source](snapshot);
  const shown = order.filter((source) => offered.includes(source));
  const ready = shown.filter(isReady);
  const canReorder = ready.length > 1;
  const active = chooseGeminiAccess(snapshot);

  const move = (source: GoogleBilling, to: GoogleBilling) => {
    const geminiAccessOrder = movedSource(order, ready, source, to);
    if (geminiAccessOrder.every((other, index) => other === order[index])) return;
    change({ geminiAccessOrder });
  };
  const endDrag = () => {
    setDragged(undefined);
    setTarget(undefined);
  };
  const step = (source: GoogleBilling, event: KeyboardEvent) => {
    const by = { ArrowUp: -1, ArrowDown: 1 }[event.key];
    if (!event.altKey || event.target !== event.currentTarget || !by) return;
    event.preventDefault();
    const to = ready[ready.indexOf(source) + by];
    if (to) move(source, to);
  };
  const moving = (source: GoogleBilling) => ({
    role: "group",
    "aria-label": t(names[source]),
    "aria-keyshortcuts": "Alt+ArrowUp Alt+ArrowDown",
    tabIndex: 0,
    onKeyDown: (event: KeyboardEvent) => step(source, event),
    draggable: true,
    onDragStart: (event: DragEvent) => {
      event.dataTransfer.effectAllowed = "move";
      event.dataTransfer.setData("text/plain", source);
      setDragged(source);
    },
    onDragOver: (event: DragEvent) => {
      if (!dragged) return;
      event.preventDefault();
      setTarget(source);
    },
    onDrop: (event: DragEvent) => {
      event.preventDefault();
      if (dragged && dragged !== source) move(dragged, source);
      endDrag();
    },
    onDragEnd: endDrag,
  });

  const notes = [
    ...(canReorder ? [t("general.billingOrder")] : []),
    ...(isReady("google-subscription") ? [t("general.googlePlanNote")] : []),
  ];
  return (
    <SettingsGroup id="general-access" title={t("billing.inferenceSource")} note={notes.join(" ")}>
      <div className="card access-sources">
        {[...ready, ...shown.filter((source) => !isReady(source))].map((source) => (
          <div
            key={source}
            data-row={source}
            className={source === target && source !== dragged ? "is-drag-over" : undefined}
            data-ready={isReady(source) || undefined}
            data-active={source === active || undefined}
            {...(canReorder && isReady(source) && moving(source))}
          >
            {source === "google-subscription" && (
              <GoogleAccountSection
                isActive={source === active}
                isExpanded={isGoogleExpanded}
                toggle={() => setGoogleExpanded((isExpanded) => !isExpanded)}
              />
            )}
            {source === "google-api" && <ApiKeySource isActive={source === active} />}
            {source === "zundra-credits" && (
              <CreditsSource isActive={source === active} hasOther={active !== null} />
            )}
          </div>
        ))}
      </div>
    </SettingsGroup>
  );
}
