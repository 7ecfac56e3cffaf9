import { cssAddress, matchesOf, replaceEach } from "../html-elements.ts";
import type { PageAssets } from "./page-assets.ts";

const most = { depth: 8, imports: 16, addresses: 24 } as const;

const importRule = /@import\s+(?:url\(\s*)?(?:"([^"\n]*)"|'([^'\n]*)')(?:\s*\))?([^;{}"']*);/
  .source;
const parts = new RegExp(`${importRule}|${cssAddress.source}`, "gi");

/** A style sheet with all that it imports and its pictures inside. */
export async function styleSheet(
  assets: PageAssets,
  path: string | undefined,
  chain: readonly string[] = [],
): Promise<string | undefined> {
  const css = await assets.text(path);
  if (css === undefined || path === undefined) return undefined;
  const within = [...chain, path];
  let imports = 0;
  let addresses = 0;
  return replaceEach(css, matchesOf(css, parts), async ({ all, groups }) => {
    const [double, single, media, ...address] = groups;
    const imported = double ?? single;
    if (imported === undefined) {
      addresses += 1;
      const picture = assets.pathOf(address.find(Boolean) ?? "", path);
      const data = addresses > most.addresses ? undefined : await assets.image(picture);
      return data ? `url("${data}")` : all;
    }
    imports += 1;
    const target = assets.pathOf(imported, path);
    if (!target || imports > most.imports || within.length > most.depth) return all;
    if (within.includes(target)) return "";
    const list = media?.trim() ?? "";
    // A layer or a condition can't be told in another way.
    if (/^(?:layer|supports)\b/i.test(list)) return all;
    const text = await styleSheet(assets, target, within);
    if (text === undefined) return all;
    return list ? `@media ${list}{${text}}` : text;
  });
}
