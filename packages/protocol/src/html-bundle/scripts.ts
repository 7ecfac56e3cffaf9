import { attributeOf, matchesOf } from "../html-elements.ts";
import type { PageAssets } from "./page-assets.ts";

const most = { depth: 8, imports: 64, fetched: 24 } as const;

/** Data that a script asks for by a name that stands in it. */
const literalFetch = /\bfetch\(\s*(?:"([^"\n]*)"|'([^'\n]*)'|`([^`$\n]*)`)/g;

const typeOf = (tag: string) => attributeOf(tag, "type")?.value.trim().toLowerCase() ?? "";

export const isModule = (tag: string): boolean => typeOf(tag) === "module";
export const isScript = (tag: string): boolean =>
  ["", "module", "text/javascript", "application/javascript"].includes(typeOf(tag));

export interface BundledModule {
  id: string;
  source: string;
}

interface Importing {
  /** The file it stands in. */
  path: string;
  depth: number;
}

/** The scripts of a page. What they import and fetch goes into the page under names of its own. */
export class Scripts {
  readonly modules = new Map<string, BundledModule>();
  /** What scripts fetch, by path. */
  readonly data = new Map<string, string>();
  readonly #page: string;
  readonly #assets: PageAssets;

  constructor(page: string, assets: PageAssets) {
    this.#page = page;
    this.#assets = assets;
  }

  process(script: string, path: string): Promise<string> {
    return this.#process(script, { path, depth: 0 });
  }

  /** The name under which the page finds the module. */
  async module(path: string, source: string, depth = 1): Promise<string> {
    const known = this.modules.get(path);
    if (known) return known.id;
    const module = { id: `zundra-bundle:${this.modules.size}`, source };
    // It is known before its own imports are read: they may import it.
    this.modules.set(path, module);
    if (!/\.(?:json|css)$/i.test(path))
      module.source = await this.#process(source, { path, depth });
    return module.id;
  }

  async #process(script: string, from: Importing): Promise<string> {
    if (from.depth > most.depth) return script;
    const replaced = await this.#imports(script, from);
    for (const { groups } of [...matchesOf(script, literalFetch)].slice(0, most.fetched)) {
      const address = groups.find((group) => group !== undefined) ?? "";
      const path = this.#assets.pathOf(address, this.#page);
      const text = await this.#assets.text(path);
      if (path !== undefined && text !== undefined) this.data.set(path, text);
    }
    return replaced;
  }

  async #imports(script: string, { path, depth }: Importing): Promise<string> {
    if (!/\b(?:im|ex)port\b/.test(script)) return script;
    const pieces: string[] = [];
    let end = 0;
    for (const { n: name, s: start, e: stop, d: dynamic } of await importsOf(script)) {
      const target = name === undefined ? undefined : this.#assets.pathOf(name, path);
      const source = await this.#assets.text(target);
      if (target === undefined || source === undefined) continue;
      const id = await this.module(target, source, depth + 1);
      pieces.push(script.slice(end, start), dynamic < 0 ? id : JSON.stringify(id));
      end = stop;
    }
    return pieces.join("") + script.slice(end);
  }
}

async function importsOf(script: string) {
  const { init, parse } = await import("es-module-lexer/js");
  await init;
  try {
    return parse(script)[0].slice(0, most.imports);
  } catch {
    // The browser will say what is wrong with it.
    return [];
  }
}
