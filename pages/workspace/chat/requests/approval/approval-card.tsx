import { pathBaseName } from "@zundra/protocol/paths";
import type { PendingRequest } from "@zundra/protocol/records/requests";
import { useMemo, useState } from "react";
import { DiffLines } from "../../../content/code/diff-view.tsx";
import { ScrollGroup } from "../../../content/scroll-group.tsx";
import { parseUnifiedDiff } from "../../../facts/changes/unified-diff.ts";
import { Icon } from "../../../kit/icons/icon.tsx";
import { Badge } from "../../../kit/page-pieces.tsx";
import { SelectButton } from "../../../kit/select-button.tsx";
import { useTranslation } from "../../../store/language.tsx";
import { RequestTray } from "../request-tray.tsx";
import { useRequestAnswer } from "../use-request-answer.ts";
import { approvalRequestView } from "./approval-view.ts";
import type { ApprovalView } from "./approval-view.ts";
import { defaultOption, permissionOptions } from "./permission-options.ts";
import { WholeText } from "./whole-text.tsx";

/** An action that an agent may take only if the user allows it. */
export function ApprovalCard({ request }: { request: PendingRequest }) {
  const { t } = useTranslation();
  const { isBusy, error, accept, decline } = useRequestAnswer(request);
  const view = useMemo(() => approvalRequestView(request.params, t), [request.params, t]);
  const options = permissionOptions(request.params);
  const usual = defaultOption(options);
  const [chosenId, setChosen] = useState(usual?.id);
  const hasChoice = options.length > 2;
  const chosen = hasChoice ? (options.find(({ id }) => id === chosenId) ?? usual) : usual;
  const other = options.length === 2 ? options.find((option) => option !== usual) : undefined;
  const isOnce = !other && (!chosen || chosen.kind === "allow_once");

  const allow = (optionId: string | undefined) =>
    accept(() => ({ decision: "accept", ...(optionId && { optionId }) }));
  return (
    <RequestTray
      title={t("request.approvalTitle")}
      reason={view.summary}
      error={error}
      note={isOnce && t("request.approvalNote")}
      onSubmit={() => allow(chosen?.id)}
      buttons={
        <>
          {hasChoice && (
            <SelectButton
              label={t("request.permissionLabel")}
              value={chosen?.id}
              options={options.map(({ id, name }) => ({ value: id, label: name }))}
              disabled={isBusy}
              onChange={setChosen}
            />
          )}
          <button type="button" className="button" disabled={isBusy} onClick={decline}>
            {t("request.deny")}
          </button>
          {other && (
            <button
              type="button"
              className="button"
              disabled={isBusy}
              onClick={() => allow(other.id)}
            >
              {other.name}
            </button>
          )}
          <button type="submit" className="button primary" disabled={isBusy}>
            {chosen?.name ?? t("request.allowOnce")}
          </button>
        </>
      }
    >
      <ActionDetails view={view} />
    </RequestTray>
  );
}

/** All that the action says of itself, in the columns of the log. */
function ActionDetails({ view }: { view: ApprovalView }) {
  const { t } = useTranslation();
  const { icon, title, badge, scope, fields, text, diffs } = view;
  const labels = [t("request.commandLabel"), t("request.fileLabel")];
  // What is done, and to what, are one line.
  const [first, ...others] = fields;
  const isSubject = first !== undefined && labels.includes(first.label);
  const rows = isSubject ? others : fields;
  const isScopeTold = fields.some(({ label }) => label === t("request.scopeLabel"));
  const shownScope = scope && !isScopeTold ? scope : undefined;
  const isBadgeTold =
    (shownScope !== undefined && badge === pathBaseName(shownScope)) ||
    title.toLowerCase().startsWith((badge ?? "").toLowerCase());
  return (
    <div className="request-summary">
      <div className="request-row">
        <Icon name={icon} />
        <span>{title}</span>
        <div>
          {isSubject && (
            <code dir="ltr">
              <WholeText text={first.value} />
            </code>
          )}
          {badge && !isBadgeTold && <Badge>{badge}</Badge>}
        </div>
      </div>
      {rows.map(({ label, value }, index) => (
        // oxlint-disable-next-line react/no-array-index-key -- labels may come twice
        <div key={index} className="request-row">
          <span>{label}</span>
          <b>
            <bdi>
              <WholeText text={value} />
            </bdi>
          </b>
        </div>
      ))}
      {shownScope && (
        <div className="request-row">
          <span>{t("request.scopeLabel")}</span>
          <b data-tooltip={shownScope}>
            <bdi dir="ltr">
              {shownScope.split(/[\\/]/).filter(Boolean).slice(-2).join("/") || shownScope}
            </bdi>
          </b>
        </div>
      )}
      {diffs ? <Diffs diffs={diffs} /> : text !== undefined && <WrittenText text={text} />}
    </div>
  );
}

function Diffs({ diffs }: { diffs: NonNullable<ApprovalView["diffs"]> }) {
  return diffs.map(({ path, diff }) => (
    <ScrollGroup key={path} className="request-content" label={path}>
      {diffs.length > 1 && <p className="request-path">{path}</p>}
      <DiffLines lines={parseUnifiedDiff(diff, path).lines} />
    </ScrollGroup>
  ));
}

function WrittenText({ text }: { text: string }) {
  const { t } = useTranslation();
  return (
    <ScrollGroup className="request-content" label={t("request.fullDetails")}>
      <pre>
        <WholeText text={text} />
      </pre>
    </ScrollGroup>
  );
}
