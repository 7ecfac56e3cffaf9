import type { Translate } from "@zundra/localization/strings";
import { parseAddress } from "@zundra/protocol/addresses";
import { isInFlightStatus } from "@zundra/protocol/item-status";
import { isRecord } from "@zundra/protocol/values";
import { surfaceTools } from "../../facts/tools/surface-tools.ts";
import { firstText, shortToolName, truncateText } from "../../facts/tools/tool-call.ts";
import type { ParsedToolCall } from "../../facts/tools/tool-call.ts";
import type { ToolActivity, ToolActivityItem } from "./activity-records.ts";
import { structuredResultOf } from "./result-text.ts";

/** The activity of a call to such a tool; nothing for other calls. */
export function surfaceActivity(
  item: ToolActivityItem,
  t: Translate,
  { rawName, args }: ParsedToolCall,
): ToolActivity | undefined {
  const texts = surfaceTools.get(shortToolName(rawName));
  if (!texts) return undefined;

  const [key, icon] = texts;
  const result = structuredResultOf(item.result) ?? structuredResultOf(item.mediaResult);
  const host = parseAddress(args.url ?? result?.url)?.host ?? "";
  const download = Array.isArray(result?.downloads) ? result.downloads[0] : undefined;
  const fileName = isRecord(download) ? firstText([download.fileName]) : "";
  const running = isInFlightStatus(item.status) ? "running." : "";
  return {
    title: fileName
      ? t("toolAction.browserDownloaded", { name: fileName })
      : t(`toolAction.${running}${key}`, { host }),
    subtitle: truncateText(firstText([host, args.query, args.projectId]), 100),
    icon,
  };
}
