import { join } from "node:path";
import { codexProfileOf, gatewayModelIds } from "@zundra/protocol/models";
import { isRecord } from "@zundra/protocol/values";
import { parse } from "smol-toml";
import { codexHome } from "../codex-config.ts";
import type { SettingsChange } from "./own-settings.ts";
import { changeOf, readSettings } from "./settings-file.ts";
import type { SurfaceSetup, SurfaceState } from "./surface-setup.ts";
import { type TomlTables, withoutTomlKeys, withTomlKeys } from "./toml-settings.ts";

const provider = "zundra";

const profilePath = (modelId: string) =>
  join(codexHome(), `${codexProfileOf(modelId)}.config.toml`);
const configPath = () => join(codexHome(), "config.toml");

/**
 * The tool keeps its own models: ours are profiles, each in a file of its own. Tables of profiles in the
 * main file would make it refuse them.
 */
export function codexSetup(modelCatalog: () => string): SurfaceSetup {
  return {
    status(gatewayUrl): SurfaceState {
      const { model_providers: providers, profiles } = settingsIn(configPath());
      const found = isRecord(providers) ? providers[provider] : undefined;
      const isLeft = isRecord(found) && found.base_url === gatewayUrl;
      const isSet =
        (found !== undefined && !isLeft) ||
        gatewayModelIds.some((id) => {
          const profile = settingsIn(profilePath(id));
          const isOurs = gatewayUrl !== undefined && profile.model_provider === provider;
          return (
            (isRecord(profiles) && codexProfileOf(id) in profiles) ||
            ("model" in profile && !isOurs)
          );
        });
      return { state: isSet ? "external" : "inactive" };
    },
    changes({ gatewayUrl, token }): SettingsChange[] {
      const catalogPath = join(codexHome(), "zundra-models.json");
      const profiles = gatewayModelIds.map((id) =>
        withKeys(profilePath(id), {
          "": { model: id, model_provider: provider, model_catalog_json: catalogPath },
          features: {
            // A Gemini model that sets itself goals would begin turns without end.
            goals: false,
            // Without this program the tool would wait for ever.
            unbounded_connection_retries: false,
          },
        }),
      );
      const main = withKeys(configPath(), {
        [`model_providers.${provider}`]: {
          name: "Zundra",
          base_url: gatewayUrl,
          experimental_bearer_token: token,
        },
      });
      const catalog = changeOf(
        catalogPath,
        () => ({ after: modelCatalog(), own: { form: "file" } }),
        () => "",
      );
      return [catalog, ...profiles, main];
    },
  };
}

function withKeys(path: string, tables: TomlTables): SettingsChange {
  const names = Object.fromEntries(
    Object.entries(tables).map(([table, keys]) => [table, Object.keys(keys)]),
  );
  return changeOf(
    path,
    (text) => ({ after: withTomlKeys(text, tables), own: { form: "toml", tables: names } }),
    // An owner's profile may have some of our keys, but never our provider.
    (text) =>
      "" in tables && parse(text).model_provider !== provider
        ? text
        : withoutTomlKeys(text, names, text),
  );
}

/** Nothing for a damaged file; whoever wants to change it hears of that. */
function settingsIn(path: string): Record<string, unknown> {
  try {
    return parse(readSettings(path) ?? "");
  } catch {
    return {};
  }
}
