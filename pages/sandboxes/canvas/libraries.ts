/** A library that previews may use without the network. */
interface Library {
  /** The element of the canvas page that holds its text. */
  id: string;
  /** Where packages are served from, followed by the library's file. */
  cdn: RegExp;
  /** Whether a page uses it, besides fetching it. */
  use?: RegExp;
}

const hosts = String.raw`https:\/\/(?:(?:cdn|fastly)\.jsdelivr\.net\/npm|unpkg\.com)`;
const cdnjs = String.raw`https:\/\/cdnjs\.cloudflare\.com\/ajax\/libs`;
const version = String.raw`(?:@[^/"'\s]+)?`;

const addressPattern = (npm: string, library: string) =>
  new RegExp(`^(?:${hosts}\\/${npm}|${cdnjs}\\/${library})$`, "i");

/** Chart.js changes much from one version to another, so only ours takes the place of another. */
export const libraries: readonly Library[] = [
  {
    id: "charts",
    cdn: addressPattern(
      String.raw`chart\.js(?:@(?:4|4\.6|4\.6\.4))?(?:\/dist\/chart(?:\.umd)?(?:\.min)?\.js)?`,
      String.raw`Chart\.js\/4\.6\.4\/chart(?:\.umd)?(?:\.min)?\.js`,
    ),
  },
  {
    id: "echarts",
    cdn: addressPattern(
      String.raw`echarts${version}(?:\/dist\/echarts(?:\.min)?\.js)?`,
      String.raw`echarts\/[^/]+\/echarts(?:\.min)?\.js`,
    ),
    use: /\becharts\b/i,
  },
  {
    id: "lucide",
    cdn: addressPattern(
      String.raw`lucide${version}(?:\/dist\/umd\/lucide(?:\.min)?\.js)?`,
      String.raw`lucide\/[^/]+\/lucide(?:\.min)?\.js`,
    ),
    use: /\blucide\b|data-lucide/i,
  },
];

/** Gives what stands in the canvas page under that id. */
export type LibraryText = (id: string) => string;

/** `document.write` and the end of a script element don't mix. */
export const inlineScript = (code: string): string =>
  `<script>${code.replace(/<\/script/gi, String.raw`<\/script`)}</script>`;

const scriptElement = /<script\b[^>]*?\bsrc\s*=\s*(?:"([^"]*)"|'([^']*)')[^>]*>\s*<\/script\s*>/gi;

/** The libraries that a page needs, and the page without its own ways to them. */
export function withLibraries(
  source: string,
  textOf: LibraryText,
): { scripts: string; source: string } {
  const used = libraries.filter(({ use }) => !use || use.test(source));
  const scripts = used.map(({ id }) => inlineScript(textOf(id)));
  const isOurs = (address: string) => used.some(({ cdn }) => cdn.test(address));
  return {
    scripts: scripts.join(""),
    source: source.replace(scriptElement, (element, double?: string, single?: string) =>
      isOurs((double ?? single ?? "").trim()) ? "" : element,
    ),
  };
}
