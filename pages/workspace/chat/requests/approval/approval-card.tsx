import { pathBaseName } from "@zundra/protocol/paths";
import type { DeedKind } from "@zundra/protocol/records/deeds";
import type { PendingRequest } from "@zundra/protocol/records/requests";
import { useMemo, useState } from "react";
import { DiffLines } from "../../../content/code/diff-view.tsx";
import { ScrollGroup } from "../../../content/scroll-group.tsx";
import { parseUnifiedDiff } from "../../../facts/changes/unified-diff.ts";
import { Icon } from "../../../kit/icons/icon.tsx";
import { Badge } from "../../../kit/page-pieces.tsx";
import { SelectButton } from "../../../kit/select-button.tsx";
import { useTranslation } from "../../../store/language.tsx";
import { AllowButton, RequestTray } from "../request-tray.tsx";
import { useRequestAnswer } from "../use-request-answer.ts";
import { approvalRequestView, wholeFileTexts } from "./approval-view.ts";
import type { ApprovalView, FileDiff } from "./approval-view.ts";
import { defaultOption, permissionOptions } from "./permission-options.ts";
import { WholeText } from "./whole-text.tsx";

/** The program's own word on what an agent wants to do. */
const deedTexts = {
  // Agents don't tell whether their sandbox still holds a command that was allowed.
  run: "local.approval.run",
  runReading: "local.approval.run",
  runBrought: "local.permission.gitPrograms",
  readElsewhere: "local.approval.elsewhere",
  changeElsewhere: "local.approval.elsewhere",
  changeStarter: "local.approval.starts",
  openMadeUp: "local.approval.madeUp",
} as const satisfies Partial<Record<DeedKind, string>>;

const hasText = (deed: DeedKind | undefined): deed is keyof typeof deedTexts =>
  deed !== undefined && deed in deedTexts;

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
      reason={t(hasText(request.deed) ? deedTexts[request.deed] : "request.approvalBody")}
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
            <AllowButton
              type="button"
              className="button"
              disabled={isBusy}
              onClick={() => allow(other.id)}
            >
              {other.name}
            </AllowButton>
          )}
          <AllowButton type="submit" className="button primary" disabled={isBusy}>
            {chosen?.name ?? t("request.allowOnce")}
          </AllowButton>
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
  const { icon, title, badge, scope, reason, fields, text, diffs } = view;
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
          {diffs && diffs.length > 1 && t("canvas.filesCount", { count: diffs.length })}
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
      {reason && (
        <div className="request-row">
          <span>{t("local.approval.agentSays")}</span>
          <q dir="auto">
            <WholeText text={reason} />
          </q>
        </div>
      )}
      {diffs && <Diffs diffs={diffs} />}
      {text !== undefined && <WrittenText text={text} />}
    </div>
  );
}

function Diffs({ diffs }: { diffs: readonly FileDiff[] }) {
  const { t } = useTranslation();
  return diffs.map(({ path, diff, kind }) => {
    const { lines } = parseUnifiedDiff(diff, path);
    // A part of a file stands anywhere in it, unless the diff says where.
    const hasPlace = kind !== undefined || /^@@ -\d/m.test(diff);
    return (
      <ScrollGroup key={path} className="request-content" label={path}>
        {diffs.length > 1 && (
          <p className="request-path">
            {path}
            {kind && <Badge>{t(wholeFileTexts[kind])}</Badge>}
          </p>
        )}
        <DiffLines
          lines={hasPlace ? lines : lines.map(({ oldNo: _oldNo, newNo: _newNo, ...line }) => line)}
        />
        {diff === "" && kind && <p className="request-path">{t("request.emptyFile")}</p>}
      </ScrollGroup>
    );
  });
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
