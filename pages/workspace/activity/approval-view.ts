import type { Translate } from "@zundra/localization/strings";
import { pathBaseName } from "@zundra/protocol/paths";
import { isRecord } from "@zundra/protocol/values";
import { changeDiffText } from "../canvas/change-diff.ts";
import { commandLineText } from "../chat-view/command-line.ts";
import {
  firstText,
  parseToolArgs,
  splitToolName,
  toolDisplayName,
} from "../chat-view/tool-call.ts";
import type { ToolArguments } from "../chat-view/tool-call.ts";
import { isInternalServer } from "../chat-view/tool-catalog.ts";
import { isBuiltInToolName } from "../chat-view/tool-kinds.ts";
import type { IconName } from "../kit/icon-drawings.ts";
import { accessRows } from "./access-rows.ts";
import type { AccessRequest } from "./access-rows.ts";
import { describeToolActivity } from "./tool-activity.ts";
import { allValueRows } from "./value-rows.ts";
import type { ValueRow } from "./value-rows.ts";

/** What an agent tells of the action that it wants to take. */
export interface ApprovalRequest extends AccessRequest {
  command?: unknown;
  reason?: unknown;
  cwd?: unknown;
  serverName?: unknown;
  nativeToolName?: unknown;
  /** Files that would be changed: a list of records, or a record by path. */
  changes?: unknown;
  fileChanges?: unknown;
}

/** An action as users see it before they allow it. */
export interface ApprovalView {
  title: string;
  icon: IconName;
  badge?: string;
  /** The working folder. */
  scope?: string;
  summary: string;
  fields: ValueRow[];
  /** What would be written, or the difference that an edit would make. */
  text?: string;
}

/** The action itself, without why and where it would be taken. */
type ActionView = Omit<ApprovalView, "scope" | "summary">;

interface Action {
  request: ApprovalRequest;
  input: ToolArguments;
  tool: string;
  server: string;
  folder: string;
  t: Translate;
}

export function approvalRequestView(request: ApprovalRequest, t: Translate): ApprovalView {
  const input = parseToolArgs(request.input);
  const tool = firstText([request.toolName]);
  const action: Action = {
    request,
    input,
    tool,
    server: firstText([request.serverName, splitToolName(tool).server]),
    // A command runs where its call says, wherever the chat works.
    folder: firstText([input.Cwd, input.cwd, request.cwd]),
    t,
  };
  const { fields, text, ...view } = actionView(action);
  const reason = firstText([request.reason]);
  const isReadable = reason !== "" && !/[[{]|__/.test(reason);
  return {
    ...view,
    fields: fields.map(({ label, value }) => ({ label, value: inWrittenOrder(value) })),
    ...(text !== undefined && { text: inWrittenOrder(text) }),
    ...(action.folder && { scope: action.folder }),
    summary: isReadable ? reason : t("request.approvalBody"),
  };
}

/** Shows the marks that would make a text read in another order than it is carried out. */
function inWrittenOrder(text: string): string {
  return text.replace(
    /[\u202A-\u202E\u2066-\u2069]/g,
    (mark) => `\\u${mark.charCodeAt(0).toString(16)}`,
  );
}

function actionView(action: Action): ActionView {
  const { request, input } = action;
  const command = [request.command, input.CommandLine, input.command].find(commandLineText);
  if (command) return commandView(action, command);
  const file = firstText([input.TargetFile, input.file_path, input.AbsolutePath, input.path]);
  return file ? fileView(action, file) : toolView(action);
}

function commandView(action: Action, command: unknown): ActionView {
  const { request, server, folder, t } = action;
  const place = isConnected(server) ? toolDisplayName(server) : pathBaseName(folder);
  return {
    title: t("operation.command"),
    icon: "terminal",
    ...(place && { badge: place }),
    fields: [
      { label: t("request.commandLabel"), value: commandLineText(command) },
      ...otherArguments(action, [command, folder]),
      ...accessRows(request, t),
    ],
  };
}

function fileView(action: Action, file: string): ActionView {
  const { request, input, t } = action;
  const { CodeContent, content, new_string, ReplacementContent } = input;
  const written = [CodeContent, content, new_string, ReplacementContent].find(
    (text) => typeof text === "string",
  );
  const text = written || changeDiffText({ path: file }, { arguments: input });
  const overwriting = { label: t("request.behaviorLabel"), value: t("request.overwriteAllowed") };
  return {
    ...heading(action, "fileDiff"),
    fields: [
      { label: t("request.fileLabel"), value: file },
      ...otherArguments(action, [file, written]),
      ...accessRows(request, t),
      ...(input.Overwrite === true ? [overwriting] : []),
    ],
    ...((text || written !== undefined) && { text: text || t("request.emptyFile") }),
  };
}

function toolView(action: Action): ActionView {
  const { request, input, tool, folder, t } = action;
  const files = tool ? [] : changedFiles(request);
  const fields = [
    ...(files.length > 0 ? [{ label: t("request.fileLabel"), value: files.join("\n") }] : []),
    ...allValueRows(input, t),
    ...accessRows(request, t),
  ];
  const place = { label: t("request.scopeLabel"), value: folder || t("request.currentTask") };
  return {
    ...heading(action, files.length > 0 ? "fileDiff" : "shieldCheck"),
    fields: fields.length > 0 ? fields : [place],
  };
}

function changedFiles({ changes, fileChanges }: ApprovalRequest): string[] {
  const given = changes ?? fileChanges;
  if (isRecord(given)) return Object.keys(given);
  const list = Array.isArray(given) ? given.filter(isRecord) : [];
  return list.map(({ path, filePath }) => firstText([path, filePath])).filter(Boolean);
}

function heading(
  { request, input, tool, server, t }: Action,
  icon: IconName,
): Pick<ActionView, "title" | "icon" | "badge"> {
  const activity = tool ? describeToolActivity({ tool, arguments: input, server }, t) : undefined;
  // What a connected tool is called tells more of it than what its name reminds us of.
  const isKnown = activity && activity.title !== t("operation.tool") && !isConnected(server);
  const title = isKnown ? activity.title : toolDisplayName(tool) || t("request.accessLabel");

  const origin = toolDisplayName(server || firstText([request.nativeToolName, tool]));
  const isNews = origin !== "" && origin.toLowerCase() !== title.toLowerCase();
  const badge = isNews ? origin : activity?.badge;
  return { title, icon: activity?.icon ?? icon, ...(badge && { badge }) };
}

/** Whether a server is one that the user connected, and may be on another computer. */
const isConnected = (server: string) => server !== "" && !isInternalServer(server);

/**
 * What else a call says. Of the tools that every agent brings along, the command or file tells
 * enough.
 */
function otherArguments(action: Action, shown: readonly unknown[]): ValueRow[] {
  const { input, tool, server, t } = action;
  if (!server && (!tool || isBuiltInToolName(tool))) return [];
  const others = Object.entries(input).filter(([, value]) => !shown.includes(value));
  return allValueRows(Object.fromEntries(others), t);
}
