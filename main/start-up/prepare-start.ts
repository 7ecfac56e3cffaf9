import { existsSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { testSettings } from "@zundra/protocol/settings";
import { createChromiumShell } from "@zundra/shell/chromium-shell";
import type { TestHost } from "@zundra/shell/browser/test-hosts";
import { englishWords, type LayerWords } from "@zundra/shell/in-page/overlay/labels";
import type { DesktopShell } from "@zundra/shell/desktop-shell";
import { programFolder } from "@zundra/system/program-folder";
import { cloudServiceOf } from "../cloud/cloud-service.ts";
import { embedExits } from "../windows/embed-links.ts";
import { pagePolicy } from "../windows/page-policy.ts";
import { hasWantedWebPages } from "../windows/web-pages.ts";
import { type ProgramEnvironment, takeEnvironment } from "./environment.ts";

/** What the shell needs with the first window. Until then it is being loaded. */
export interface PageSupport {
  /** Makes the page API in every page. */
  bridgeScript: string;
  /** What menus and dialogs say by themselves. */
  words: () => LayerWords;
}

export interface ProgramStart {
  shell: DesktopShell;
  pageSupport: PageSupport;
  environment: ProgramEnvironment;
  /** What the program was started with. */
  args: readonly string[];
  /** The folder with the built program. */
  builtFolder: string;
}

/** Makes the desktop for the program as it lies on the disk. Nothing is started yet. */
export function prepareStart(args: readonly string[]): ProgramStart {
  const builtFolder = join(programFolder, "dist");
  const environment = takeEnvironment(programFolder);
  const packageFile = readFileSync(join(programFolder, "package.json"), "utf8");
  const { version } = JSON.parse(packageFile) as { version: string };
  // An installed program has no scripts to build it with.
  const packaged = !existsSync(join(programFolder, "scripts"));
  const pageSupport: PageSupport = { bridgeScript: "", words: () => englishWords };
  const shell = createChromiumShell({
    name: "Zundra",
    version,
    packaged,
    resourcesFolder: join(programFolder, "resources"),
    icon: join(programFolder, "resources", "icon.png"),
    dictionary: join(programFolder, "resources", "spelling", "en-US.bdic"),
    command: [process.execPath, join(builtFolder, "main", "main.mjs")],
    browser: process.env.ZUNDRA_BROWSER,
    webPages: hasWantedWebPages(),
    pageFolders: { pages: join(builtFolder, "renderer-dist") },
    pagePolicy: pagePolicy(cloudServiceOf(environment)),
    frameExits: embedExits,
    testHosts: testHosts(environment),
    developmentOrigin: packaged ? undefined : environment.rendererUrl,
    get bridgeScript() {
      return pageSupport.bridgeScript;
    },
    words: () => pageSupport.words(),
  });
  return { shell, pageSupport, environment, args, builtFolder };
}

function testHosts({ testAddresses: { blobs } }: ProgramEnvironment): TestHost[] {
  return blobs ? [{ name: `*${testSettings.cloud.blobHostSuffix}`, ...blobs }] : [];
}
