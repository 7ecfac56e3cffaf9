import { withBoot } from "./html-bundle/boot-script.ts";
import { PageAssets, type ReadAsset } from "./html-bundle/page-assets.ts";
import { isModule, isScript, Scripts } from "./html-bundle/scripts.ts";
import { styleSheet } from "./html-bundle/style-sheets.ts";
import {
  attributeOf,
  elementsWithFiles,
  type OwnFileElement,
  replaceEach,
} from "./html-elements.ts";
import type { FilePreview } from "./records/files.ts";

const most = { sheets: 16, files: 16, inline: 32, images: 24 } as const;

/**
 * Writes a page's own style sheets, scripts, pictures and data into it, so that it can be shown where
 * none of its files can be reached. What isn't found stays as it was written.
 */
export async function bundleHtmlPreview<Page extends FilePreview>(
  page: Page,
  read: ReadAsset,
): Promise<Page & { previewContent?: string }> {
  if (page.kind !== "text" || page.truncated || !/^\.x?html?$/.test(page.ext)) return page;
  const html = page.previewContent || page.content;
  const bundled = html && (await new PageBundle(page.path, read).bundle(html));
  return bundled && bundled !== html ? { ...page, previewContent: bundled } : page;
}

class PageBundle {
  readonly #path: string;
  readonly #assets: PageAssets;
  readonly #scripts: Scripts;
  readonly #changed = new Map<OwnFileElement, string>();

  constructor(path: string, read: ReadAsset) {
    this.#path = path;
    this.#assets = new PageAssets(read);
    this.#scripts = new Scripts(path, this.#assets);
  }

  async bundle(html: string): Promise<string> {
    const elements = [...elementsWithFiles(html)];
    const named = (name: string) => elements.filter((element) => element.name === name);
    const scripts = named("script").filter(({ open }) => isScript(open));
    const sheets = named("link").filter(({ open }) => {
      return attributeOf(open, "rel")?.value.trim().toLowerCase() === "stylesheet";
    });
    const fromFiles = scripts.filter(({ open, body }) => {
      return attributeOf(open, "src") && !body.trim();
    });
    const inline = scripts.filter(({ open }) => !attributeOf(open, "src"));

    await this.#each(sheets, { most: most.sheets, source: "href" }, this.#sheet);
    await this.#each(fromFiles, { most: most.files, source: "src" }, this.#scriptFile);
    await this.#each(inline, { most: most.inline }, this.#inlineScript);
    await this.#each(named("img"), { most: most.images, source: "src" }, this.#image);

    const changed = elements.filter((element) => this.#changed.has(element));
    const text = await replaceEach(html, changed, async (element) => {
      return this.#changed.get(element) ?? element.all;
    });
    const { modules, data } = this.#scripts;
    return withBoot(text, { path: this.#path, modules, data });
  }

  async #each(
    all: readonly OwnFileElement[],
    { most, source }: { most: number; source?: string },
    change: (element: OwnFileElement, path: string) => Promise<string | undefined>,
  ): Promise<void> {
    const elements = all.slice(0, most).map((element) => {
      const address = source && attributeOf(element.open, source)?.value;
      return { element, path: address ? this.#assets.pathOf(address, this.#path) : undefined };
    });
    this.#assets.readAhead(elements.flatMap(({ path }) => path ?? []));
    for (const { element, path } of elements) {
      if (source && path === undefined) continue;
      const text = await change(element, path ?? this.#path);
      if (text !== undefined && text !== element.all) this.#changed.set(element, text);
    }
  }

  readonly #sheet = async ({ open }: OwnFileElement, path: string): Promise<string | undefined> => {
    const css = await styleSheet(this.#assets, path);
    if (css === undefined) return undefined;
    const media = attributeOf(open, "media")?.all;
    return `<style${media ? ` ${media}` : ""}>${css.replace(/<\/style/gi, "<\\/style")}</style>`;
  };

  readonly #scriptFile = async ({ open }: OwnFileElement, path: string) => {
    const source = attributeOf(open, "src");
    const file = await this.#assets.text(path);
    if (file === undefined || !source) return undefined;
    const tag = open.replace(integrity, "");
    if (isModule(open)) {
      const id = await this.#scripts.module(path, file);
      return `${tag.replace(source.all, "")}import ${JSON.stringify(id)};</script>`;
    }
    const text = await this.#scripts.process(file, path);
    // A script in the page itself runs at once, whatever it says of waiting for the rest.
    return isDeferred(open)
      ? `${tag.replace(source.all, () => `src="${addressOf(text)}"`)}</script>`
      : `${tag.replace(source.all, "")}${withoutTags(text)}</script>`;
  };

  readonly #inlineScript = async ({ open, body, close }: OwnFileElement) => {
    const text = await this.#scripts.process(body, this.#path);
    return text === body ? undefined : open + withoutTags(text) + close;
  };

  readonly #image = async ({ open }: OwnFileElement, path: string) => {
    const source = attributeOf(open, "src");
    const address = await this.#assets.image(path);
    return address && source && open.replace(source.all, () => `src="${address}"`);
  };
}

/** Tells what a file must be to the byte; what is written into a page has changed on the way. */
const integrity = /\sintegrity\s*=\s*(?:"[^"]*"|'[^']*'|[^\s"'>]+)/i;

const isDeferred = (tag: string) =>
  /\s(?:defer|async)(?=[\s=/>])/i.test(tag.replace(/"[^"]*"|'[^']*'/g, '""'));

const addressOf = (script: string) =>
  `data:text/javascript;charset=utf-8,${encodeURIComponent(script.replace(/\p{Surrogate}/gu, "\uFFFD"))}`;

/** A browser looks for tags in a script before it reads the script. */
const withoutTags = (script: string) =>
  script
    .replace(/<\/script/gi, "<\\/script")
    .replace(/<(s)(?=cript)/gi, (_all, letter) => `<\\u00${letter === "s" ? "73" : "53"}`);
