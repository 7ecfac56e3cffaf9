import { codexProfileOf, gatewayModelIds } from "@zundra/protocol/models";
import type { Preferences } from "@zundra/protocol/records/preferences";

type ModelPreferences = Partial<Pick<Preferences, "defaultModel" | "enabledModels">>;

/** The user's favourite among the models that outside tools are given. */
function pickLaunchModel({ defaultModel = "", enabledModels = [] }: ModelPreferences): string {
  const wanted = [defaultModel, ...enabledModels].map((id) => id.trim());
  return wanted.find((id) => gatewayModelIds.includes(id)) ?? gatewayModelIds[0]!;
}

const direct = "127.0.0.1,localhost,::1";

/** What starts a connected tool on Gemini, also where a proxy stands between this computer and the web. */
export function launchCommand(
  surfaceId: string,
  preferences: ModelPreferences,
  isWindows = false,
): string {
  const model = pickLaunchModel(preferences);
  if (surfaceId === "claude-code-cli") return `claude --model ${model}`;
  const command = `codex --profile ${codexProfileOf(model)}`;
  return isWindows
    ? `$env:NO_PROXY="${direct}"; ${command}`
    : `NO_PROXY=${direct} no_proxy=${direct} ${command}`;
}
