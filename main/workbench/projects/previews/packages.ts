import { dirname, join, parse, sep } from "node:path";
import { isRecord } from "@zundra/protocol/values";
import { isWithin } from "../../../files/inside.ts";
import { isPlainFile, readText, realPathOf, realPathWithin, statusOf } from "./served-files.ts";

/** Bytes of a package's description. */
const largestDescription = 128 * 1024;
const mostLinked = 200;

export function declaresVite(folder: string): boolean {
  const file = join(folder, "package.json");
  if (!isPlainFile(folder, file)) return false;
  const { devDependencies, dependencies } = readDescription(file) ?? {};
  const versions = [devDependencies, dependencies].map((all) => isRecord(all) && all.vite);
  return typeof (versions[0] || versions[1]) === "string";
}

/**
 * Where packages may be installed for the folder, the nearest place first: as Node looks for them, but never above the
 * scope. Node itself would remember what was missing.
 */
export function installationsFor(folder: string, scope: string): string[] {
  const places: string[] = [];
  for (let at = folder; isWithin(scope, at); at = dirname(at)) {
    places.push(join(at, "node_modules"));
    if (at === dirname(at)) break;
  }
  return places;
}

/** The server's module of the project's Vite. */
export function installedVite(folder: string, scope: string): string | undefined {
  const description = installationsFor(folder, scope)
    .map((place) => join(place, "vite", "package.json"))
    .find((file) => statusOf(file));
  const real = description && realPathWithin(scope, description);
  if (!real || !isInstalled(real) || readDescription(real)?.name !== "vite") return undefined;
  const packageFolder = dirname(real);
  const server = realPathWithin(packageFolder, join(packageFolder, "dist", "node", "index.js"));
  return server && statusOf(server)?.isFile() ? server : undefined;
}

/** Whether it has one that lies outside the scope, as a part of a workspace has when it is opened alone. */
export const hasViteOutside = (folder: string, scope: string): boolean =>
  installationsFor(folder, parse(folder).root).some((place) => {
    const real = realPathOf(join(place, "vite", "package.json"));
    return real !== undefined && !isWithin(scope, real);
  });

const isInstalled = (path: string) => path.split(sep).includes("node_modules");

/**
 * The folders of packages that the project uses and that lie elsewhere in the scope, as the parts of a workspace do:
 * what is installed are links to them. Packages that these use belong to it.
 */
export function linkedPackages(root: string, scope: string): string[] {
  const folders = new Set([root]);
  for (const folder of folders) {
    for (const name of dependenciesOf(folder)) {
      const linked = linkedPackage(name, folder, scope);
      // A link to what lies around the project would open everything.
      const isBeside = linked !== undefined && !isWithin(linked, root);
      if (isBeside && folders.size <= mostLinked) folders.add(linked);
    }
  }
  return [...folders].slice(1);
}

function linkedPackage(name: string, folder: string, scope: string): string | undefined {
  const real = installationsFor(folder, scope)
    .map((place) => realPathOf(join(place, name)))
    .find((path) => path !== undefined);
  const isLinked = real !== undefined && isWithin(scope, real) && !isInstalled(real);
  return isLinked && statusOf(real)?.isDirectory() ? real : undefined;
}

const packageName = /^(?:@[^/\\]+\/)?[^./\\][^/\\]*$/;

function dependenciesOf(folder: string): string[] {
  const description = readDescription(join(folder, "package.json")) ?? {};
  const { dependencies, devDependencies, peerDependencies, optionalDependencies } = description;
  return [dependencies, devDependencies, peerDependencies, optionalDependencies]
    .flatMap((all) => (isRecord(all) ? Object.keys(all) : []))
    .filter((name) => packageName.test(name));
}

function readDescription(file: string): Record<string, unknown> | undefined {
  try {
    const value: unknown = JSON.parse(readText(file, largestDescription) ?? "");
    return isRecord(value) ? value : undefined;
  } catch {
    return undefined;
  }
}
