import { join } from "node:path";
import { codexProfileOf, defaultModelId, gatewayModelIds } from "@zundra/protocol/models";
import { isRecord } from "@zundra/protocol/values";
import { parse } from "smol-toml";
import { codexHome } from "../codex-config.ts";
import type { SettingsChange } from "./own-settings.ts";
import { changeOf, ownFile, readSettings } from "./settings-file.ts";
import type { SurfaceSetup, SurfaceState } from "./surface-setup.ts";
import { type TomlTables, withoutTomlKeys, withTomlKeys } from "./toml-settings.ts";

const provider = "zundra";

const features = {
  // A Gemini model that sets itself goals would begin turns without end.
  goals: false,
  // Without this program the tool would wait for ever.
  unbounded_connection_retries: false,
};

const profilePath = (modelId: string) =>
  join(codexHome(), `${codexProfileOf(modelId)}.config.toml`);
export const codexCatalogPath = () => join(codexHome(), "zundra-models.json");
const configPath = () => join(codexHome(), "config.toml");

/**
 * The tool keeps its own models: ours are profiles, each in a file of its own. Tables of profiles in the
 * main file would make it refuse them.
 */
export function codexSetup(modelCatalog: () => string): SurfaceSetup {
  return {
    status(gatewayUrl): SurfaceState {
      const { profiles } = settingsIn(configPath());
      const isSet =
        hasOtherProvider(gatewayUrl) ||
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
      const catalogPath = codexCatalogPath();
      const profiles = gatewayModelIds.map((id) =>
        withKeys(profilePath(id), {
          "": { model: id, model_provider: provider, model_catalog_json: catalogPath },
          features,
        }),
      );
      return [ownFile(catalogPath, modelCatalog()), ...profiles, withProvider(gatewayUrl, token)];
    },
  };
}

/**
 * The app works on the same settings as the tool. Its server gives each engine the rest: an engine works with
 * one provider only, and refuses the chats of others.
 */
export function codexAppSetup(modelCatalog: () => string): SurfaceSetup {
  return {
    status: (gatewayUrl) => ({ state: hasOtherProvider(gatewayUrl) ? "external" : "inactive" }),
    changes: ({ gatewayUrl, token }) => [
      ownFile(codexCatalogPath(), modelCatalog()),
      withProvider(gatewayUrl, token),
    ],
  };
}

/** Starts an engine of the app on Gemini. */
export function codexAppArguments(catalogPath: string): string[] {
  const settings = {
    model: defaultModelId,
    model_provider: provider,
    model_catalog_json: catalogPath,
    "features.goals": features.goals,
    "features.unbounded_connection_retries": features.unbounded_connection_retries,
  };
  const options = Object.entries(settings).flatMap(([name, value]) => [
    "-c",
    `${name}=${JSON.stringify(value)}`,
  ]);
  return [...options, "app-server"];
}

/** Whether somebody else has set one of our name. */
function hasOtherProvider(gatewayUrl: string | undefined): boolean {
  const { model_providers: providers } = settingsIn(configPath());
  const found = isRecord(providers) ? providers[provider] : undefined;
  return found !== undefined && !(isRecord(found) && found.base_url === gatewayUrl);
}

const withProvider = (gatewayUrl: string, token: string): SettingsChange =>
  withKeys(configPath(), {
    [`model_providers.${provider}`]: {
      name: "Zundra",
      base_url: gatewayUrl,
      experimental_bearer_token: token,
    },
  });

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
