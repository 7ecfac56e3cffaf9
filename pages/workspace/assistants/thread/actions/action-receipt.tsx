import type { AssistantActionReview } from "@zundra/protocol/records/assistants";
import { useEffect, useRef, useState } from "react";
import { IconButton } from "../../../kit/icon-button.tsx";
import { Icon } from "../../../kit/icons/icon.tsx";
import { inWrittenOrder } from "../../../kit/reading/written-order.ts";
import { formatClockTime } from "../../../kit/time/turn-time.ts";
import { guardUnasked } from "../../../kit/unasked.ts";
import { useTranslation } from "../../../store/language.tsx";
import { isEditable, isOpenAction } from "./action-decisions.ts";
import { type ActionField, fieldLabel, fieldsOf, localTime } from "./action-fields.ts";
import { useActionReview } from "./use-action-review.ts";
import "./action-receipt.css";

interface ReceiptProps {
  botId: string;
  actionId: string;
  onClose: () => void;
}

/** In the conversation: once closed, it stays closed. */
export function AssistantActionCard({ botId, actionId }: Omit<ReceiptProps, "onClose">) {
  const [isClosed, setClosed] = useState(false);
  if (isClosed) return null;
  return (
    <AssistantActionReceipt botId={botId} actionId={actionId} onClose={() => setClosed(true)} />
  );
}

const titles: Readonly<Record<string, string>> = {
  "gmail.send": "assistants.reviewEmail",
  "calendar.invite": "assistants.reviewCalendar",
  "local.write": "assistants.reviewFiles",
};

/** Something that an assistant has prepared, for the user to decide; afterwards what became of it. */
export function AssistantActionReceipt({ botId, actionId, onClose }: ReceiptProps) {
  const { t } = useTranslation();
  const action = useActionReview(botId, actionId);
  const { review, receipt, error } = action;
  if (receipt) {
    const isDone = receipt.decision === "approve";
    return (
      <Line
        icon={isDone ? "shieldCheck" : "shieldAlert"}
        text={t(isDone ? "assistants.actionCompleted" : "assistants.actionCanceled")}
        {...(receipt.at && { time: receipt.at })}
        closing={t("common.dismiss")}
        onClose={onClose}
      />
    );
  }
  // What is being decided stays until it is known what became of it.
  const isOpen = review !== undefined && (action.isBusy || isOpenAction(review));
  if (!isOpen) {
    const over = review && !action.hasChanged && "assistants.actionNoLongerPending";
    return (
      <Line
        icon="shieldAlert"
        text={t(over || (error ?? "assistants.reviewAction"))}
        closing={t("common.close")}
        onClose={onClose}
      />
    );
  }
  const title = t(titles[review.action] ?? "assistants.reviewAction");
  const fields = fieldsOf(review, t);
  return (
    <section className="assistant-action" aria-label={title}>
      <h2>{title}</h2>
      <div className="request-summary">
        {fields.map((field) => (
          <label key={field.name} className="request-row">
            <span>{fieldLabel(field.name, t)}</span>
            {action.edits && isEditable(review, field) ? (
              <FieldInput field={field} action={action} />
            ) : (
              <span dir="auto">{inWrittenOrder(field.words)}</span>
            )}
          </label>
        ))}
      </div>
      {error && <p role="alert">{t(error)}</p>}
      <Controls
        review={review}
        action={action}
        canEdit={fields.some((field) => isEditable(review, field))}
      />
    </section>
  );
}

type Action = ReturnType<typeof useActionReview>;

function FieldInput({ field, action }: { field: ActionField; action: Action }) {
  const { name, text = "", isTime } = field;
  const { edits, isBusy, setEdits } = action;
  const value = edits?.[name] ?? text;
  const change = (now: string) => setEdits({ ...edits, [name]: now });
  if (isTime) {
    return (
      <input
        type="datetime-local"
        className="input"
        value={localTime(value)}
        disabled={isBusy}
        onChange={({ target }) => target.value && change(new Date(target.value).toISOString())}
      />
    );
  }
  return (
    <textarea
      rows={name === "body" || name === "text" ? 6 : 1}
      value={value}
      dir="auto"
      disabled={isBusy}
      onChange={({ target }) => change(target.value)}
    />
  );
}

interface ControlsProps {
  review: AssistantActionReview;
  action: Action;
  canEdit: boolean;
}

function Controls({ review, action, canEdit }: ControlsProps) {
  const { t } = useTranslation();
  const { edits, isBusy } = action;
  const footer = useRef<HTMLElement>(null);
  const { payloadSha256 } = review;
  const isEditing = edits !== undefined;
  // Nobody agrees to what has come or changed under their hand, nor declines it by a second press.
  // oxlint-disable-next-line react/exhaustive-effect-dependencies -- each sum is another content
  useEffect(() => guardUnasked(footer.current), [payloadSha256, isEditing]);
  const wasEditing = useRef(isEditing);
  useEffect(() => {
    if (wasEditing.current === isEditing) return;
    wasEditing.current = isEditing;
    const card = footer.current?.closest(".assistant-action");
    card?.querySelector<HTMLElement>(isEditing ? "textarea, input" : "[data-edit]")?.focus();
  }, [isEditing]);
  if (isEditing) {
    return (
      <footer key="edit" ref={footer}>
        <button
          type="button"
          className="button primary"
          disabled={isBusy}
          onClick={() => void action.revise()}
        >
          {t("common.save")}
        </button>
        <button
          type="button"
          className="button"
          disabled={isBusy}
          onClick={() => action.setEdits(undefined)}
        >
          {t("common.cancel")}
        </button>
      </footer>
    );
  }
  return (
    <footer ref={footer}>
      {review.executable ? (
        <button
          type="button"
          className="button primary"
          disabled={isBusy}
          onClick={() => void action.decide("approve")}
        >
          {t("assistants.approveExecute")}
        </button>
      ) : (
        <span>{t("assistants.actionUnavailable")}</span>
      )}
      <button
        type="button"
        className="button"
        data-edit
        disabled={isBusy || !canEdit}
        onClick={() => action.setEdits({})}
      >
        {t("assistants.editDraft")}
      </button>
      <button
        type="button"
        className="button"
        disabled={isBusy}
        onClick={() => void action.decide("decline")}
      >
        {t("common.cancel")}
      </button>
    </footer>
  );
}

interface LineProps {
  icon: "shieldCheck" | "shieldAlert";
  text: string;
  time?: string;
  closing: string;
  onClose: () => void;
}

const Line = ({ icon, text, time, closing, onClose }: LineProps) => (
  <output className="assistant-receipt">
    <Icon name={icon} />
    <span>{text}</span>
    {time && <time dateTime={time}>{formatClockTime(time)}</time>}
    <IconButton icon="x" label={closing} onClick={onClose} />
  </output>
);
