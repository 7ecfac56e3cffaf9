import type { Translate } from "@zundra/localization/strings";
import { shortToolName, toolDisplayName } from "../../../facts/tools/tool-call.ts";
import { toolCatalogEntry } from "../../../facts/tools/tool-catalog.ts";
import { isBuiltInToolName, toolKindOf } from "../../../facts/tools/tool-kinds.ts";
import { surfaceTools } from "../../../facts/tools/surface-tools.ts";

/** Its kind is that of tools which only read. */
export const googleTool = "google_workspace";

/** What a tool that every agent brings along is about to do; other tools go by their own names. */
export function actionTitle(tool: string, isEdit: boolean, t: Translate): string {
  const name = shortToolName(tool);
  const surface = surfaceTools.get(name);
  if (surface) return t(`toolName.${surface[0]}`);
  if (name === googleTool) return t("toolName.googleWorkspace");
  if (!isBuiltInToolName(name)) return toolDisplayName(tool);
  switch (toolKindOf(tool)) {
    case "write":
      return t(
        isEdit || /edit|patch|replace/i.test(name) ? "request.editFile" : "request.writeFile",
      );
    case "read":
      return t("request.readFile");
    case "viewImage":
      return t("operation.viewImageAction");
    case "command":
      return t("operation.command");
    default:
      return toolCatalogEntry(tool, t)?.title ?? "";
  }
}
