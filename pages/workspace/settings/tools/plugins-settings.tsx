import type {
  CuratedPlugin,
  ExtensionsSnapshot,
  Marketplace,
  MarketplacePlugin,
} from "@zundra/protocol/records/extensions";
import type { Translate } from "@zundra/localization/strings";
import { type ReactNode, useState } from "react";
import { useBusyAction } from "../../kit/busy-action.ts";
import { Icon, type IconName } from "../../kit/icons/icon.tsx";
import { Badge, Card } from "../../kit/page-pieces.tsx";
import { inWrittenOrder } from "../../kit/reading/written-order.ts";
import { SettingsGroup, SettingsRow } from "../../kit/settings-rows.tsx";
import { useTranslation } from "../../store/language.tsx";
import { useWorkspace } from "../../store/workspace-context.tsx";
import { InstallDialog, type PluginToInstall } from "./install-dialog.tsx";
import { InventoryProblems } from "./inventory-problems.tsx";
import { MarketplaceDialog } from "./marketplace-dialog.tsx";
import { LeftOut } from "./plugin-brings.tsx";
import { isConnected, needsSignIn, viewOfServer } from "./server-view.ts";
import { useConnect } from "./use-connect.ts";
import { useExtensionsInventory } from "./use-extensions-inventory.ts";
import "./tools.css";

/** Where the program's own bundles come from. */
const curatedMarketplace = "zundra-curated";

/** Tool servers and skills that come together. */
export function PluginsSettings() {
  const { store } = useWorkspace();
  const { t } = useTranslation();
  const list = useExtensionsInventory("new");
  const [isAdding, setAdding] = useState(false);
  const [installing, setInstalling] = useState<string>();
  const isMac = store.clientProfile.platform === "macos";
  const marketplaces = list?.plugins?.marketplaces ?? [];
  /** Some have to be fetched before anybody can say what they bring. */
  const choose = async (id: string) => {
    const plugins = marketplaces.flatMap((marketplace) => marketplace.plugins);
    if (plugins.some((plugin) => plugin.id === id && !plugin.brings)) {
      await store.api?.extensions?.fetchPlugin?.(id);
      await store.extensions.load();
    }
    setInstalling(id);
  };
  const plugin =
    list && installing !== undefined ? pluginToInstall(list, installing, t) : undefined;
  return (
    <>
      <InventoryProblems />
      {list && (
        <SettingsGroup
          title={t("tools.pluginsTitle")}
          action={
            <button type="button" className="button quiet" onClick={() => setAdding(true)}>
              <Icon name="plus" />
              {t("tools.addMarketplace")}
            </button>
          }
        >
          <Card className="plugins-bundle-card">
            {bundlesFor(list, isMac).map((bundle) => (
              <BundleRow key={bundle.id} bundle={bundle} list={list} onInstall={setInstalling} />
            ))}
          </Card>
        </SettingsGroup>
      )}
      {marketplaces.length > 0 && (
        <SettingsGroup
          title={t("plugins.customMarketplacesTitle")}
          note={t("plugins.customMarketplacesNote")}
        >
          {marketplaces.map((marketplace) => (
            <MarketplaceCard
              key={marketplace.path ?? marketplace.name}
              marketplace={marketplace}
              onInstall={choose}
            />
          ))}
        </SettingsGroup>
      )}
      {isAdding && <MarketplaceDialog close={() => setAdding(false)} />}
      {plugin && <InstallDialog plugin={plugin} close={() => setInstalling(undefined)} />}
    </>
  );
}

const bundlesFor = (list: ExtensionsSnapshot, isMac: boolean): CuratedPlugin[] =>
  list.curatedPlugins.filter(
    ({ id, oauthId }) =>
      (id !== "apple-xcode-suite" || isMac) &&
      (oauthId !== "google-workspace" || list.googleWorkspaceOffered),
  );

/** As it is listed now: it may have changed since the user chose it. */
function pluginToInstall(
  { curatedPlugins, plugins }: ExtensionsSnapshot,
  id: string,
  t: Translate,
): PluginToInstall | undefined {
  const bundle = curatedPlugins.find((other) => other.id === id);
  if (bundle?.brings) {
    const title = t(bundle.titleKey);
    const { brings } = bundle;
    return { title, name: id, marketplacePath: curatedMarketplace, brings, isCopied: false };
  }
  const plugin = plugins?.marketplaces
    .flatMap((marketplace) => marketplace.plugins)
    .find((other) => other.id === id);
  if (!plugin?.brings || !plugin.marketplacePath) return undefined;
  const { brings, marketplacePath } = plugin;
  return { title: titleOf(plugin), name: id, marketplacePath, brings, isCopied: true };
}

const titleOf = ({ interface: looks, name }: Pick<MarketplacePlugin, "interface" | "name">) =>
  inWrittenOrder(looks?.displayName ?? name);

interface BundleRowProps {
  bundle: CuratedPlugin;
  list: ExtensionsSnapshot;
  onInstall: (id: string) => void;
}

function BundleRow({ bundle, list, onInstall }: BundleRowProps) {
  const { t } = useTranslation();
  const { busy, connect } = useConnect();
  const { id, icon, titleKey, descKey, includesKey, installed, oauthId, connected } = bundle;
  const server = oauthId ? viewOfServer(list, oauthId) : undefined;
  const isIn = server && (connected ?? isConnected(server));
  const wantsSignIn = installed && server && (connected === false || needsSignIn(server));
  return (
    <PluginRow
      id={id}
      isInstalled={installed}
      icon={icon as IconName}
      title={t(titleKey)}
      badge={
        installed &&
        (wantsSignIn ? (
          <Badge tone="warning">{t("tools.auth.notLoggedIn")}</Badge>
        ) : (
          <Badge tone="success">{t(isIn ? "tools.auth.oAuth" : "plugins.installedBadge")}</Badge>
        ))
      }
      description={
        <>
          <p className="plugin-bundle-purpose">{t(descKey)}</p>
          {includesKey && <p className="plugin-bundle-includes">{t(includesKey)}</p>}
        </>
      }
      action={
        wantsSignIn && (
          <button
            type="button"
            className="button primary"
            disabled={busy}
            onClick={() => connect(server.name)}
          >
            {t("common.connect")}
          </button>
        )
      }
      onInstall={onInstall}
    />
  );
}

interface MarketplaceCardProps {
  marketplace: Marketplace;
  onInstall: (id: string) => Promise<void>;
}

function MarketplaceCard({ marketplace, onInstall }: MarketplaceCardProps) {
  const { store } = useWorkspace();
  const { t } = useTranslation();
  const { busy, run } = useBusyAction();
  const { name, path = name, address = path, plugins } = marketplace;
  const remove = () =>
    void run(async () => {
      await store.api?.extensions?.removeMarketplace?.(path);
      await store.extensions.load();
    });
  return (
    <>
      <div className="tool-section-bar">
        <span data-tooltip={inWrittenOrder(address)}>{titleOf(marketplace)}</span>
        <button type="button" className="button quiet" disabled={busy} onClick={remove}>
          {t("plugins.removeMarketplace")}
        </button>
      </div>
      <Card>
        {plugins.map((plugin) => (
          <PluginRow
            key={plugin.id}
            id={plugin.id}
            isInstalled={plugin.installed}
            isAvailable={(plugin.availability ?? "AVAILABLE") === "AVAILABLE"}
            icon="puzzle"
            title={titleOf(plugin)}
            badge={plugin.installed && <Badge tone="success">{t("plugins.installedBadge")}</Badge>}
            description={
              <>
                <p>{inWrittenOrder(plugin.interface?.shortDescription ?? titleOf(marketplace))}</p>
                {plugin.availability === "NOTHING" && plugin.brings && (
                  <LeftOut contents={plugin.brings} />
                )}
              </>
            }
            onInstall={onInstall}
          />
        ))}
      </Card>
    </>
  );
}

interface PluginRowProps {
  id: string;
  isInstalled: boolean;
  isAvailable?: boolean;
  icon: IconName;
  title: string;
  badge: ReactNode;
  description: ReactNode;
  action?: ReactNode;
  onInstall: (id: string) => unknown;
}

function PluginRow({ id, isInstalled, isAvailable = true, icon, title, ...props }: PluginRowProps) {
  const { badge, description, action, onInstall } = props;
  const { store } = useWorkspace();
  const { t } = useTranslation();
  const { busy, run } = useBusyAction();
  const uninstall = () =>
    store.extensions.change(
      (list) => withoutPlugin(list, id),
      () => store.api?.extensions?.uninstallPlugin?.(id),
    );
  return (
    <SettingsRow
      name={title}
      icon={<Icon name={icon} />}
      title={
        <>
          {title}
          {badge}
        </>
      }
      description={description}
      control={
        <>
          {action}
          {isInstalled ? (
            <button type="button" className="button quiet" onClick={uninstall}>
              {t("common.uninstall")}
            </button>
          ) : (
            <button
              type="button"
              className="button"
              disabled={!isAvailable || busy}
              onClick={() => void run(() => onInstall(id))}
            >
              {busy && <span className="spinner" />}
              {t("common.install")}
            </button>
          )}
        </>
      }
    />
  );
}

function withoutPlugin(list: ExtensionsSnapshot, id: string): ExtensionsSnapshot {
  const off = <Plugin extends { id: string; installed: boolean }>(plugins: readonly Plugin[]) =>
    plugins.map((plugin) => (plugin.id === id ? { ...plugin, installed: false } : plugin));
  return {
    ...list,
    curatedPlugins: off(list.curatedPlugins),
    pluginSkills: list.pluginSkills.filter(({ pluginId }) => pluginId !== id),
    plugins: list.plugins && {
      ...list.plugins,
      marketplaces: list.plugins.marketplaces.map((marketplace) => ({
        ...marketplace,
        plugins: off(marketplace.plugins),
      })),
    },
  };
}
