import { existsSync, readFileSync } from "node:fs";
import { createRequire } from "node:module";
import { dirname, join } from "node:path";
import { setFlagsFromString } from "node:v8";
import { constants, Script } from "node:vm";
import { programFlags } from "./program-flags.mjs";

// What was compiled under other flags is refused, and neither the build nor every start has them.
programFlags.forEach((flag) => setFlagsFromString(flag));

/** What the built program runs, compiled with what the build has learned of it. */
export function compile(filename, cachedData) {
  const source = readFileSync(filename, "utf8");
  const wrapped = `(function (exports, require, __filename) {${source}\n})`;
  const importModuleDynamically = constants.USE_MAIN_CONTEXT_DEFAULT_LOADER;
  return new Script(wrapped, { filename, cachedData, importModuleDynamically });
}

/** Beside a script. Its name has a hash of its content, since the engine itself only looks at the length. */
export const cacheOf = (file) => `${file}.cache`;

const loaded = new Map();

/** Runs a built script, and those that it asks for. Another version of Node than the build's compiles them anew. */
export function load(file) {
  // Errors name the sources only of what Node itself has loaded.
  if (process.sourceMapsEnabled) return createRequire(file)(file);
  if (loaded.has(file)) return loaded.get(file);
  const exports = {};
  loaded.set(file, exports);
  const requireOther = createRequire(file);
  const require = (name) =>
    name.startsWith(".") ? load(join(dirname(file), name)) : requireOther(name);
  const cache = cacheOf(file);
  const script = compile(file, existsSync(cache) ? readFileSync(cache) : undefined);
  script.runInThisContext()(exports, require, file);
  return exports;
}
