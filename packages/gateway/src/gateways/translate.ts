import { isRecord } from "@zundra/protocol/values";
import type { GeminiContent } from "../gemini/content.ts";
import { interactionRequest } from "../gemini/interaction-request.ts";
import { largestRequest, leaveOutPictures } from "../gemini/picture-limit.ts";
import { translateClaudeRequest } from "./claude/request.ts";
import { translateCodexRequest } from "./codex/request.ts";
import { decoded, parseBytes, stringifyBytes } from "./json-bytes.ts";
import type { PackedTranslation, TranslationSettings } from "./translation.ts";

export interface TranslationOrder {
  agent: "claude" | "codex";
  settings: TranslationSettings;
}

const translators = { claude: translateClaudeRequest, codex: translateCodexRequest };

/** Fails when the request is no JSON object. */
export function translate(
  { agent, settings }: TranslationOrder,
  request: Buffer,
): PackedTranslation {
  const value = parseBytes(request);
  if (!isRecord(value)) throw new SyntaxError("The request is no JSON object.");
  const { body, tools, ...translation } = translators[agent](value, settings);
  const { contents, ...rest } = body;
  const pack = (said: GeminiContent[]) => {
    const whole = { ...rest, contents: said };
    return stringifyBytes(settings.isReplay ? interactionRequest(translation.model, whole) : whole);
  };
  const json = pack(contents);
  const excess = json.length - largestRequest;
  const names = Object.entries(tools).map(([known, tool]) => [
    known,
    { ...tool, name: decoded(tool.name) },
  ]);
  return {
    ...translation,
    tools: Object.fromEntries(names),
    json: excess > 0 ? pack(leaveOutPictures(contents, excess)) : json,
  };
}
