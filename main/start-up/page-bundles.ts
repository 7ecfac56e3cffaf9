import { join } from "node:path";
import { settings } from "@zundra/protocol/settings";
import { UI_RELEASE_PUBLIC_KEY } from "@zundra/protocol/ui-bundle";
import type { DesktopShell } from "@zundra/shell/desktop-shell";
import { pageFolder } from "../windows/create-window.ts";
import type { PageBundleManager } from "../workbench/updates/page-bundles/page-bundle-manager.ts";
import type { ProgramEnvironment } from "./environment.ts";

export interface PageBundlesStart {
  shell: Pick<DesktopShell, "application" | "addPages">;
  home: string;
  environment: ProgramEnvironment;
}

/** Makes what brings newer pages. Nothing in a build that knows no release host, and while one is worked on. */
export async function openPageBundles({
  shell,
  home,
  environment,
}: PageBundlesStart): Promise<PageBundleManager | undefined> {
  const { version, packaged } = shell.application;
  const source = environment.testAddresses.releases ?? (packaged ? ownReleases() : undefined);
  if (!source) return undefined;
  try {
    const { PageBundleManager } =
      await import("../workbench/updates/page-bundles/page-bundle-manager.ts");
    return new PageBundleManager({
      home,
      factoryPage: join(pageFolder, "index.html"),
      factoryVersion: version,
      origin: source.origin,
      publicKey: source.key,
      serve: (bundle, folder) => shell.addPages(`pages-${bundle}`, folder),
    });
  } catch (error) {
    console.error("Newer pages can't come:", error);
    return undefined;
  }
}

const ownReleases = () =>
  settings.releases.host && UI_RELEASE_PUBLIC_KEY
    ? { origin: `https://${settings.releases.host}`, key: UI_RELEASE_PUBLIC_KEY }
    : undefined;
