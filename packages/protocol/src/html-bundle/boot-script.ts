import { placeOf } from "./page-assets.ts";
import type { BundledModule } from "./scripts.ts";

interface Bundled {
  /** Of the page. */
  path: string;
  modules: ReadonlyMap<string, BundledModule>;
  data: ReadonlyMap<string, string>;
}

/** Gives a page the script that hands out what was bundled with it. */
export function withBoot(html: string, { path, modules, data }: Bundled): string {
  if (modules.size === 0 && data.size === 0) return html;
  const sources = Array.from(modules, ([file, { id, source }]) => [id, source, typeOf(file)]);
  const given = [sources, [...data], placeOf(path)].map(asScript);
  const script = `<script>(${boot})(${given.join(",")})</script>`;
  const at = endOfDoctype(html);
  return html.slice(0, at) + script + html.slice(at);
}

const asScript = (value: unknown) => JSON.stringify(value).replaceAll("<", "\\u003c");

function typeOf(file: string): string {
  const [ending = ""] = /\.(?:json|css)$/i.exec(file) ?? [];
  return (
    { ".json": "application/json", ".css": "text/css" }[ending.toLowerCase()] ?? "text/javascript"
  );
}

/** Whatever stands before it makes a browser draw the page as those of the nineties. */
function endOfDoctype(html: string): number {
  const firstElement = html.search(/<[a-z]/i);
  const start = firstElement < 0 ? html : html.slice(0, firstElement);
  const doctype = /<!doctype[^>]*>/i.exec(start);
  return doctype ? doctype.index + doctype[0].length : 0;
}

/** Runs in the page. */
const boot = `(modules, data, page) => {
  const imports = {};
  for (const [id, source, type] of modules) {
    imports[id] = URL.createObjectURL(new Blob([source], { type }));
  }
  const map = document.createElement("script");
  map.type = "importmap";
  map.textContent = JSON.stringify({ imports });
  document.currentScript.after(map);
  const files = new Map(data);
  const ask = globalThis.fetch;
  globalThis.fetch = function (asked, options) {
    const isFile =
      typeof asked === "string" &&
      !/^(?:[a-z][a-z\\d+.-]*:|\\/\\/)/i.test(asked) &&
      /^get$/i.test(options?.method ?? "GET");
    let path = "";
    try {
      path = isFile ? decodeURIComponent(new URL(asked, page).pathname.slice(1)) : "";
    } catch {}
    if (!isFile || !files.has(path)) return ask.apply(this, arguments);
    if (options?.signal?.aborted) return Promise.reject(options.signal.reason);
    const type = /\\.json$/i.test(path) ? "application/json" : "text/plain";
    return Promise.resolve(new Response(files.get(path), { headers: { "content-type": type } }));
  };
}`;
