import type { Translate } from "@zundra/localization/strings";
import { pathBaseName } from "@zundra/protocol/paths";
import { commandLineText } from "../chat-view/command-line.ts";
import {
  firstText,
  parseToolArgs,
  parseToolCall,
  splitToolName,
  toolDisplayName,
} from "../chat-view/tool-call.ts";
import type { ToolArguments } from "../chat-view/tool-call.ts";
import { isInternalServer } from "../chat-view/tool-catalog.ts";
import type { ToolIconName } from "../chat-view/tool-icons.ts";
import { describeToolActivity } from "./tool-activity.ts";
import { valueRows } from "./value-rows.ts";
import type { ValueRow } from "./value-rows.ts";

/** What an agent tells of the action that it wants to take. */
export interface ApprovalRequest {
  command?: unknown;
  input?: unknown;
  permissions?: unknown;
  additionalPermissions?: unknown;
  reason?: unknown;
  cwd?: unknown;
  toolName?: unknown;
  serverName?: unknown;
  nativeToolName?: unknown;
}

/** An action as users see it before they allow it. */
export interface ApprovalView {
  title: string;
  icon: ToolIconName;
  badge?: string;
  /** The working folder. */
  scope?: string;
  summary: string;
  fields: ValueRow[];
  /** What would be written. */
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
  const action: Action = {
    request,
    input: parseToolArgs(request.input),
    tool: firstText([request.toolName]),
    server: firstText([request.serverName]),
    folder: firstText([request.cwd]),
    t,
  };
  const reason = firstText([request.reason]);
  const isReadable = reason !== "" && !/[[{]|__/.test(reason);
  return {
    ...actionView(action),
    ...(action.folder && { scope: action.folder }),
    summary: isReadable ? reason : t("request.approvalBody"),
  };
}

function actionView(action: Action): ActionView {
  const { request, input } = action;
  const command = [request.command, input.CommandLine, input.command].find(commandLineText);
  if (command) return commandView(action, command);
  const file = firstText([input.TargetFile, input.file_path, input.AbsolutePath, input.path]);
  return file ? fileView(action, file) : toolView(action);
}

function commandView(action: Action, command: unknown): ActionView {
  const { folder, t } = action;
  return {
    title: t("operation.command"),
    icon: "terminal",
    ...(folder && { badge: pathBaseName(folder) }),
    fields: [
      { label: t("request.commandLabel"), value: commandLineText(command) },
      ...otherArguments(action, [command]),
      ...consequences(action),
    ],
  };
}

function fileView(action: Action, file: string): ActionView {
  const { input, t } = action;
  const { CodeContent, content, new_string, ReplacementContent } = input;
  const written = [CodeContent, content, new_string, ReplacementContent].find(
    (text) => typeof text === "string",
  );
  const overwriting = { label: t("request.behaviorLabel"), value: t("request.overwriteAllowed") };
  return {
    ...heading(action, "fileDiff"),
    fields: [
      { label: t("request.fileLabel"), value: file },
      ...otherArguments(action, [file, written]),
      ...consequences(action),
      ...(input.Overwrite === true ? [overwriting] : []),
    ],
    ...(written !== undefined && { text: written || t("request.emptyFile") }),
  };
}

function toolView(action: Action): ActionView {
  const { input, folder, t } = action;
  const fields = [...valueRows(input, t), ...consequences(action)];
  const place = { label: t("request.scopeLabel"), value: folder || t("request.currentTask") };
  return { ...heading(action, "shieldCheck"), fields: fields.length > 0 ? fields : [place] };
}

function heading(
  { request, input, tool, server, t }: Action,
  icon: ToolIconName,
): Pick<ActionView, "title" | "icon" | "badge"> {
  const activity = tool ? describeToolActivity({ tool, arguments: input, server }, t) : undefined;
  const isKnown = activity !== undefined && activity.title !== t("operation.tool");
  const title = isKnown ? activity.title : toolDisplayName(tool) || t("request.accessLabel");

  const origin = toolDisplayName(server || firstText([request.nativeToolName, tool]));
  const isNews = origin !== "" && origin.toLowerCase() !== title.toLowerCase();
  const badge = isNews ? origin : activity?.badge;
  return { title, icon: activity?.icon ?? icon, ...(badge && { badge }) };
}

/**
 * What else a call says. Of the tools that we know, the command or file tells enough; a connected one
 * may take it to another computer.
 */
function otherArguments(action: Action, shown: readonly unknown[]): ValueRow[] {
  const server = action.server || splitToolName(action.tool).server;
  if (!server || isInternalServer(server)) return [];
  const others = Object.entries(action.input).filter(([, value]) => !shown.includes(value));
  return valueRows(Object.fromEntries(others), action.t);
}

/** What would be open to the agent that is closed to it now. */
function consequences(action: Action): ValueRow[] {
  const { permissions, additionalPermissions } = action.request;
  const label = action.t("request.accessLabel");
  return [
    ...unsandboxedRow(action),
    ...valueRows(permissions ?? additionalPermissions, action.t, [label]),
  ];
}

const sandboxSwitch = /^(?:dangerously)?.?disable.?sandbox$/i;

/** Whoever allows a call must know that nothing would hold it back, though transcripts omit it. */
function unsandboxedRow({ request, input, tool, t }: Action): ValueRow[] {
  const { args } = parseToolCall({ name: tool, input });
  const switches = [request, input, args].flatMap((record) => Object.entries(record));
  const active = switches.find(
    ([key, value]) => sandboxSwitch.test(key) && Boolean(value) && value !== "false",
  );
  return active ? [{ label: toolDisplayName(active[0]), value: t("common.yes") }] : [];
}
