import { workspaceActionRisk } from "@zundra/protocol/action-risk";
import { ownToolName } from "@zundra/protocol/tool-names";
import { textOf } from "@zundra/protocol/values";
import type { Deed } from "../../permissions/decide.ts";
import { ownToolDeed } from "../../permissions/own-tool-deeds.ts";
import {
  allowedByZundraRules,
  blockedByZundraRules,
  type PermissionOperation,
} from "../../permissions/permission-rules.ts";
import { isSafeReadOnlyShellCommand } from "../../permissions/read-only-commands.ts";
import { READ_ONLY_ZUNDRA_NATIVE_TOOLS } from "../../permissions/read-only-guard.ts";
import { inspectFilePath } from "../home/private-files.ts";
import { placeOf } from "./deliverables.ts";
import type { EngineWork } from "./engine-work.ts";
import { firstText, inputOf, ownArgumentsOf, serverToolOf, type ToolCall } from "./tool-call.ts";

type Kind = PermissionOperation["kind"];

/** What a call does, by the tool's own name: whatever isn't known to read, may change something. */
export function kindOf(name: string): Kind {
  const ownTool = ownToolName(name);
  if (ownTool === undefined && READ_ONLY_ZUNDRA_NATIVE_TOOLS.has(name)) return "read";
  if (ownTool !== undefined && looks(ownToolDeed(ownTool, {}))) return "read";
  return /write|edit|replace|delete/.test(name) ? "edit" : "execute";
}

const looks = ({ kind }: Deed) => kind === "read" || kind === "toolLook";

/** A call as the user's rules can speak of it. */
export function operationOf(
  { session, input: { mcpServers } }: Pick<EngineWork, "session" | "input">,
  call: ToolCall,
  paths: readonly string[],
): PermissionOperation {
  const input = inputOf(call);
  const urls = addressFields.flatMap((field) => textOf(input[field]) || []);
  return {
    kind: kindOf(call.name ?? ""),
    paths,
    roots: session.roots,
    command: firstText(input, ["CommandLine", "command"]),
    ...(urls.length > 0 && { urls }),
    ...serverToolOf(call, Object.keys(mcpServers)),
  };
}

const addressFields = ["Url", "URL", "url", "WebUrl"];

/** They do nothing by themselves, or have agents work that are asked about in turn. */
const harmlessTools: ReadonlySet<string> = new Set([
  "ask_question",
  "think",
  "wait",
  "finish",
  "enter_plan_mode",
  "exit_plan_mode",
]);
const lookingTools: ReadonlySet<string> = new Set([
  "search_web",
  "view_content_chunk",
  "invoke_subagent",
  "define_subagent",
  "manage_subagents",
  "send_message",
]);

/** What a call wants leave for. It reads nowhere but in the turn's scope, which is looked at before. */
export function deedOf(
  { session, input }: Pick<EngineWork, "session" | "input">,
  call: ToolCall,
  operation: PermissionOperation,
): Deed {
  const { permissions } = session;
  const { kind, tool, command } = operation;
  const deed = kindOfDeed(call, operation);
  const matches = (list: "ask" | "allow") =>
    (list === "ask" ? blockedByZundraRules : allowedByZundraRules)(
      permissions[list],
      operation,
      inspectFilePath,
    );
  const isRisky =
    kind === "execute" &&
    input.permission !== "full" &&
    workspaceActionRisk({ plane: "local", tool, command }) === "approval";
  if (isRisky || matches("ask")) return { ...deed, rule: "ask" };
  // What stays in the user's accounts is no matter of a rule for tools.
  if (deed.kind !== "toolAct" && matches("allow")) return { ...deed, rule: "allow" };
  // What the agent makes for the user counts by the place in which the user will find it.
  return deed.paths ? { ...deed, paths: deed.paths.map((path) => placeOf(session, path)) } : deed;
}

function kindOfDeed(call: ToolCall, operation: PermissionOperation): Deed {
  const { name = "" } = call;
  const { kind, paths, server, tool, command, urls = [] } = operation;
  if (server === "zundra_tools" || server === "zundra_media") {
    return ownToolDeed(tool, ownArgumentsOf(call));
  }
  const usesServer = server !== undefined || name === "list_resources" || name === "read_resource";
  if (usesServer) return { kind: "useServer" };
  if (harmlessTools.has(name)) return { kind: "read" };
  if (lookingTools.has(name)) return { kind: "toolLook" };
  if (name === "read_url_content") return { kind: "openTold", addresses: urls };
  if (kind === "read") return { kind };
  if (kind === "edit") return { kind: "change", paths };
  return { kind: isSafeReadOnlyShellCommand(command) ? "runReading" : "run" };
}
