import type { Translate } from "@zundra/localization/strings";
import { pathBaseName } from "@zundra/protocol/paths";
import { isRecord } from "@zundra/protocol/values";
import { changeDiffText, changeKind } from "../../../facts/changes/change-diff.ts";
import type { IconName } from "../../../facts/icons/icon-drawings.ts";
import { inWrittenOrder } from "../../../kit/reading/written-order.ts";
import { commandLineText } from "../../../facts/tools/command-line.ts";
import {
  firstText,
  parseJson,
  shortToolName,
  splitToolName,
  toolDisplayName,
} from "../../../facts/tools/tool-call.ts";
import { isInternalServer, toolCatalogEntry } from "../../../facts/tools/tool-catalog.ts";
import type { ValueRow } from "../../activity/value-rows.ts";
import { accessRows } from "./access-rows.ts";
import type { AccessRequest } from "./access-rows.ts";
import { actionTitle, googleTool } from "./action-title.ts";
import { argumentRows, boundedText } from "./argument-rows.ts";
import { writtenChange } from "./written-change.ts";

/** What an agent tells of the action that it wants to take. */
export interface ApprovalRequest extends AccessRequest {
  toolName?: unknown;
  input?: unknown;
  command?: unknown;
  reason?: unknown;
  cwd?: unknown;
  serverName?: unknown;
  nativeToolName?: unknown;
  /** Files that would be changed: a list of records, or a record by path. */
  changes?: unknown;
  fileChanges?: unknown;
}

/** An action as users see it before they allow it: nothing that it says is left out. */
export interface ApprovalView {
  title: string;
  icon: IconName;
  badge?: string;
  /** The working folder. */
  scope?: string;
  /** Why the agent wants to, in its own words. */
  reason?: string;
  fields: ValueRow[];
  /** What would be written. */
  text?: string;
  /** The same file by file, where it is a difference. */
  diffs?: FileDiff[];
}

export interface FileDiff {
  path: string;
  /** "" for an empty file. */
  diff: string;
  /** The file would be made, or removed. */
  kind?: "add" | "delete";
}

/** The action itself, without why and where it would be taken. */
type ActionView = Omit<ApprovalView, "scope" | "reason">;

type Fields = Record<string, unknown>;

interface Action {
  request: ApprovalRequest;
  /** The arguments by their names; those that come without names stand in `unnamed`. */
  input: Fields;
  unnamed: unknown;
  tool: string;
  server: string;
  folder: string;
  t: Translate;
}

export function approvalRequestView(request: ApprovalRequest, t: Translate): ApprovalView {
  const given =
    typeof request.input === "string"
      ? (parseJson(request.input, "[{") ?? request.input)
      : request.input;
  const input = isRecord(given) ? given : {};
  const tool = firstText([request.toolName]);
  const action: Action = {
    request,
    input,
    unnamed: isRecord(given) ? undefined : given,
    tool,
    server: firstText([request.serverName, splitToolName(tool).server]),
    folder: firstText([request.cwd, input.Cwd, input.cwd]),
    t,
  };
  const { title, icon, badge, fields, text, diffs } = actionView(action);
  const reason = shownReason(request);
  return {
    title: inWrittenOrder(title),
    icon,
    ...(badge && { badge: inWrittenOrder(badge) }),
    ...(action.folder && { scope: inWrittenOrder(action.folder) }),
    ...(reason && { reason: inWrittenOrder(reason) }),
    fields: fields.map(({ label, value }) => ({
      label: inWrittenOrder(label),
      value: inWrittenOrder(value),
    })),
    ...(text !== undefined && { text: inWrittenOrder(boundedText(text)) }),
    ...(diffs && {
      diffs: diffs.map(({ path, diff, kind }) => ({
        ...(kind && { kind }),
        path: inWrittenOrder(path),
        diff: inWrittenOrder(boundedText(diff)),
      })),
    }),
  };
}

/** Why the agent wants to, in words for people. */
function shownReason(request: ApprovalRequest): string {
  const reason = firstText([request.reason]);
  return /[[{]|__/.test(reason) ? "" : reason;
}

function actionView(action: Action): ActionView {
  const { request, input } = action;
  const command = [request.command, input.CommandLine, input.command].find(commandLineText);
  if (command) return commandView(action, commandLineText(command));
  const fileKey = fileKeys.find((key) => firstText([input[key]]));
  return fileKey ? fileView(action, fileKey) : toolView(action);
}

function commandView(action: Action, command: string): ActionView {
  const { request, input, unnamed, tool, server, folder, t } = action;
  const isElsewhere = isConnected(server);
  const place = isElsewhere ? toolDisplayName(server) : pathBaseName(folder);
  const isShown = ([key, value]: [string, unknown]) =>
    (/^(?:CommandLine|command)$/.test(key) && commandLineText(value) === command) ||
    (/^cwd$/i.test(key) && value === folder) ||
    (key === "description" && value === shownReason(request));
  const others = Object.entries(input).filter((argument) => !isShown(argument));
  const isUnnamedTold = commandLineText(unnamed) === command;
  return {
    // What a connected tool calls a command may be anything.
    title: (isElsewhere && toolDisplayName(tool)) || t("operation.command"),
    icon: "terminal",
    ...(place && { badge: place }),
    fields: [
      { label: t("request.commandLabel"), value: boundedText(command) },
      ...argumentRows(Object.fromEntries(others), t),
      ...(isUnnamedTold ? [] : argumentRows(unnamed, t, t("request.fullDetails"))),
      ...accessRows(request, t),
    ],
  };
}

const fileKeys = ["TargetFile", "file_path", "AbsolutePath", "path"] as const;

function fileView(action: Action, fileKey: (typeof fileKeys)[number]): ActionView {
  const { request, input, t } = action;
  const { [fileKey]: file, ...others } = input;
  const { text, isEdit, rest } = writtenChange(others);
  const overwriting = ["Overwrite", "overwrite"].filter((key) => rest[key] === true);
  const told = Object.entries(rest).filter(([key]) => !overwriting.includes(key));
  return {
    ...heading(action, "fileDiff", isEdit),
    fields: [
      { label: t("request.fileLabel"), value: String(file) },
      ...argumentRows(Object.fromEntries(told), t),
      ...accessRows(request, t),
      ...overwriting.map(() => ({
        label: t("request.behaviorLabel"),
        value: t("request.overwriteAllowed"),
      })),
    ],
    ...(isEdit && text
      ? { diffs: [{ path: String(file), diff: text }] }
      : text !== undefined && { text: text || t("request.emptyFile") }),
  };
}

function toolView(action: Action): ActionView {
  const { request, input, unnamed, folder, t } = action;
  const changes = fileChanges(request);
  const written = typeof unnamed === "string" ? unnamed.trim() : "";
  const untold = changes.filter(({ rest }) => Object.keys(rest).length > 0);
  const [only] = changes.length === 1 ? changes : [];
  const fields = [
    // Several stand with their names where it is told what becomes of them.
    ...(only ? [{ label: t("request.fileLabel"), value: only.path }] : []),
    ...argumentRows(Object.fromEntries(untold.map(({ path, rest }) => [path, rest])), t),
    ...argumentRows(input, t),
    ...(typeof unnamed === "string" ? [] : argumentRows(unnamed, t, t("request.fullDetails"))),
    ...accessRows(request, t),
  ];
  const place = { label: t("request.scopeLabel"), value: folder || t("request.currentTask") };
  return {
    ...heading(action, changes.length > 0 ? "fileDiff" : "shieldCheck", changes.length > 0),
    ...(only?.kind && { title: t(wholeFileTexts[only.kind]) }),
    fields: fields.length > 0 || written || changes.length > 0 ? fields : [place],
    ...(written && { text: written }),
    ...(changes.length > 0 && { diffs: changes }),
  };
}

export const wholeFileTexts = {
  add: "local.approval.newFile",
  delete: "local.approval.deletedFile",
} as const;

interface ChangedFile extends FileDiff {
  /** What the diff doesn't tell, such as that the file would be deleted. */
  rest: Fields;
}

function fileChanges({ changes, fileChanges: byPath }: ApprovalRequest): ChangedFile[] {
  const given = changes ?? byPath;
  const named = isRecord(given)
    ? Object.entries(given).map(([path, change]): Fields => ({
        ...(isRecord(change) ? change : { change }),
        path,
      }))
    : [given].flat().filter(isRecord);
  return named.flatMap(({ path, filePath, diff, kind, ...rest }) => {
    const name = firstText([path, filePath]);
    if (!name) return [];
    const change = { ...rest, path: name, kind, ...(typeof diff === "string" && { diff }) };
    const { type: _, ...kindDetails } = isRecord(kind) ? kind : {};
    const action = changeKind(change);
    const becomes: Pick<FileDiff, "kind"> | undefined =
      action === "add" || action === "delete" ? { kind: action } : undefined;
    const untold = {
      ...(!becomes && action !== "update" && { kind: action }),
      ...kindDetails,
      ...writtenChange(rest).rest,
    };
    return { path: name, diff: changeDiffText(change), ...becomes, rest: untold };
  });
}

function heading(
  { request, tool, server, t }: Action,
  icon: IconName,
  isEdit: boolean,
): Pick<ActionView, "title" | "icon" | "badge"> {
  const withoutTool = isEdit ? t("request.editFile") : t("request.accessLabel");
  // What a connected tool is called tells more of it than what its name reminds us of.
  const known = isConnected(server) ? toolDisplayName(tool) : actionTitle(tool, isEdit, t);
  const title = (tool && known) || withoutTool;
  const origin = toolDisplayName(server || firstText([request.nativeToolName, tool]));
  const isNews = origin !== "" && origin.toLowerCase() !== title.toLowerCase();
  return {
    title,
    icon: shortToolName(tool) === googleTool ? "globe" : (toolCatalogEntry(tool, t)?.icon ?? icon),
    ...(isNews && { badge: origin }),
  };
}

/** Whether a server is one that the user connected, and may be on another computer. */
const isConnected = (server: string) => server !== "" && !isInternalServer(server);
