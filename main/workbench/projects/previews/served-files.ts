import { readFileSync, realpathSync, type Stats, statSync } from "node:fs";
import { extname, join } from "node:path";
import { isWithin } from "../../../files/inside.ts";

/** Where a path leads in the end, as the system itself writes it, if there is something. */
export function realPathOf(path: string): string | undefined {
  try {
    return realpathSync.native(path);
  } catch {
    return undefined;
  }
}

/** The same, if it lies within the folder. */
export function realPathWithin(folder: string, path: string): string | undefined {
  const real = realPathOf(path);
  return real !== undefined && isWithin(folder, real) ? real : undefined;
}

export function statusOf(path: string): Stats | undefined {
  try {
    return statSync(path, { throwIfNoEntry: false });
  } catch {
    return undefined;
  }
}

/** Nothing of a larger file, or of one that can't be read. */
export function readText(file: string, maximumBytes: number): string | undefined {
  const status = statusOf(file);
  if (!status?.isFile() || status.size > maximumBytes) return undefined;
  try {
    return readFileSync(file, "utf8").replace(/^\uFEFF/, "");
  } catch {
    return undefined;
  }
}

/** A file that is reached without any link, by its one proper name. */
export const isPlainFile = (folder: string, path: string): boolean =>
  realPathWithin(folder, path) === path && statusOf(path)?.isFile() === true;

/** The page that a folder shows when nothing else is asked for. */
export const indexFile = (folder: string): string | undefined =>
  ["index.html", "index.htm"]
    .map((name) => join(folder, name))
    .find((path) => isPlainFile(folder, path));

/** Every type with its extensions. Whatever isn't here is never served. */
const extensionsOfTypes = {
  "text/html; charset=utf-8": "html htm",
  "application/xhtml+xml; charset=utf-8": "xhtml",
  "text/css; charset=utf-8": "css",
  "text/javascript; charset=utf-8": "js mjs",
  "application/json": "json map",
  "application/manifest+json": "webmanifest",
  "application/wasm": "wasm",
  "application/octet-stream": "pck data bin",
  "model/gltf-binary": "glb",
  "model/gltf+json": "gltf",
  "image/ktx2": "ktx2",
  "image/png": "png",
  "image/jpeg": "jpg jpeg",
  "image/gif": "gif",
  "image/webp": "webp",
  "image/avif": "avif",
  "image/svg+xml": "svg",
  "image/x-icon": "ico",
  "font/woff": "woff",
  "font/woff2": "woff2",
  "font/ttf": "ttf",
  "font/otf": "otf",
  "audio/ogg": "ogg",
  "audio/wav": "wav",
  "audio/mpeg": "mp3",
  "audio/mp4": "m4a",
  "audio/flac": "flac",
  "video/webm": "webm",
  "video/mp4": "mp4",
  "video/quicktime": "mov",
  "text/plain": "glsl wgsl vert frag obj mtl atlas txt",
} as const;

const contentTypes: ReadonlyMap<string, string> = new Map(
  Object.entries(extensionsOfTypes).flatMap(([type, extensions]) =>
    extensions.split(" ").map((extension) => [`.${extension}`, type] as const),
  ),
);

export const contentTypeOf = (path: string): string | undefined =>
  contentTypes.get(extname(path).toLowerCase());
