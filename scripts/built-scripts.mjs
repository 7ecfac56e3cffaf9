import { readFileSync, writeFileSync } from "node:fs";
import { createRequire } from "node:module";
import { dirname, join } from "node:path";
import { setFlagsFromString } from "node:v8";
import { constants, Script } from "node:vm";
import { crc32 } from "node:zlib";
import { programFlags } from "./program-flags.mjs";

// What was compiled under other flags is refused, and neither the build nor every start has them.
programFlags.forEach((flag) => setFlagsFromString(flag));

/** With what the build has learned of it, it takes a moment only. */
function compile(filename, cachedData) {
  const source = readFileSync(filename, "utf8");
  const wrapped = `(function (exports, require, __filename) {${source}\n})`;
  const importModuleDynamically = constants.USE_MAIN_CONTEXT_DEFAULT_LOADER;
  return new Script(wrapped, { filename, cachedData, importModuleDynamically });
}

/** Beside a script, whose name has a hash of its content: the engine itself only looks at the length. */
const cacheOf = (file) => `${file}.${process.version}.cache`;

/** The engine believes what it gets, and crashes over a cache that a power cut has damaged. */
const checksumBytes = 4;

/** Compiles a built script for all who will load it. */
export function keepCompiled(file) {
  const data = compile(file).createCachedData();
  const checksum = Buffer.alloc(checksumBytes);
  checksum.writeUInt32LE(crc32(data));
  writeFileSync(cacheOf(file), Buffer.concat([data, checksum]));
}

function readCompiled(file) {
  try {
    const kept = readFileSync(cacheOf(file));
    const data = kept.subarray(0, -checksumBytes);
    return kept.readUInt32LE(data.length) === crc32(data) ? data : undefined;
  } catch {
    return undefined;
  }
}

const loaded = new Map();

/** Runs a built script, and those that it asks for. Another version of Node than the build's compiles them anew. */
export function load(file) {
  // Errors name the sources only of what Node itself has loaded.
  if (process.sourceMapsEnabled) return createRequire(file)(file);
  if (loaded.has(file)) return loaded.get(file);
  const exports = {};
  const requireOther = createRequire(file);
  const require = (name) =>
    name.startsWith(".") ? load(join(dirname(file), name)) : requireOther(name);
  const run = compile(file, readCompiled(file)).runInThisContext();
  loaded.set(file, exports);
  try {
    run(exports, require, file);
  } catch (error) {
    // Whoever asks again hears the reason, too, and gets no half of it.
    loaded.delete(file);
    throw error;
  }
  return exports;
}
