import { isRecord } from "@zundra/protocol/values";

/** How the API is told that an answer has a prescribed form; agents' makers describe it alike. */
export function answerFormat(config: unknown) {
  const format = isRecord(config) && isRecord(config.format) ? config.format : {};
  if (format.type !== "json_schema") return undefined;
  return { responseMimeType: "application/json", responseJsonSchema: format.schema };
}
