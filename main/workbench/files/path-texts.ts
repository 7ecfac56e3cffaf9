const lineAnchor = /#L?\d+(?:C\d+)?(?:-L?\d+(?:C\d+)?)?$/i;
const lineNumber = /:\d+(?::\d+)?$/;
/** How a long path is shortened on the screen. */
const shortened = /^\/?\.{3}\/+/;

const withoutScheme = (path: string) => path.replace(/^file:\/\//i, "");

/** A path as it stands in a chat, as the path of a file. */
export function cleanPath(path: string): string {
  return withoutScheme(path).replace(shortened, "").trim() || path;
}

/** The same without the place in the file; "" when nothing else is left. */
export function cleanFilePath(path: string): string {
  return withoutPlace(path).replace(shortened, "").trim();
}

export function withoutPlace(path: string): string {
  return withoutScheme(path).replace(lineAnchor, "").replace(lineNumber, "");
}

/** One form for all spellings of a path, to be compared. */
export function comparable(path: string): string {
  return path
    .replaceAll("\\", "/")
    .replace(/^\/private\/var\//, "/var/")
    .replace(/^\.\//, "");
}

export type PathMatch = "whole" | "name" | undefined;

/** Whether a path is what was meant by `wanted`: all of it, or its name alone. */
export function matchPath(path: string, wanted: string): PathMatch {
  const [one, other] = [comparable(path), comparable(wanted)];
  if (one === other || one.endsWith(`/${other}`)) return "whole";
  const name = nameOf(other);
  return name !== "" && nameOf(one) === name ? "name" : undefined;
}

export const nameOf = (path: string) => path.slice(path.lastIndexOf("/") + 1);
