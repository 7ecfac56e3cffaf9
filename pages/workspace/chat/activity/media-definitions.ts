import type { Translate } from "@zundra/localization/strings";
import { mediaToolDefinition } from "@zundra/protocol/paths";
import { activityState } from "../../content/turn-text.ts";
import { normalizeToolPath } from "../../facts/paths/tool-paths.ts";
import { firstText, parseToolCall } from "../../facts/tools/tool-call.ts";
import type { ToolActivity, ToolActivityItem } from "./activity-records.ts";

/**
 * Whether a call only reads how our own tools work, and then of which `tool`; nothing for calls that
 * read the user's files.
 */
export function mediaToolDefinitionTarget(
  item: ToolActivityItem,
  root?: string,
): { tool?: string } | undefined {
  const { rawName, rawServer, args } = parseToolCall(item);
  const isListing = rawName === "list_directory";
  const isNative = item.type === "dynamicToolCall" && !rawServer;
  if (!isNative || (!isListing && rawName !== "view_file")) return undefined;

  const { directory_path, DirectoryPath, directory, file_path, AbsolutePath, FilePath } = args;
  const named = isListing
    ? [directory_path, DirectoryPath, directory]
    : [file_path, AbsolutePath, FilePath];
  const path = normalizeToolPath(firstText([...named, args.path, args.Path]));
  const folder = root ? normalizeToolPath(root) : "";
  const isOwn = folder !== "" && (path === folder || path.startsWith(`${folder}/`));
  if (isOwn || /(?:^|\/)\.\.?(?:\/|$)/.test(path)) return undefined;

  const definition = mediaToolDefinition(path);
  return definition && isListing === (definition.tool === undefined) ? definition : undefined;
}

/** What the transcript says of such a call. */
export function definitionActivity(
  item: ToolActivityItem,
  t: Translate,
  root?: string,
): ToolActivity | undefined {
  const definition = mediaToolDefinitionTarget(item, root);
  return (
    definition && {
      title: t("activity.mediaToolDefinitions"),
      subtitle: definition.tool?.replaceAll("_", " ") ?? "",
      icon: "package",
    }
  );
}

/** Why such a call, which has come to nothing, did so. */
export function definitionFailure(item: ToolActivityItem, t: Translate): string | undefined {
  if (!mediaToolDefinitionTarget(item)) return undefined;
  const isDeclined = activityState(item) === "declined";
  return t(`activity.mediaToolDefinitions${isDeclined ? "Declined" : "Failed"}`);
}
