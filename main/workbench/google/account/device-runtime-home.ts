import { join, relative, resolve, sep } from "node:path";
import { privateRuntimeDirectory } from "@zundra/system/private-folders";

const digest = /^[0-9a-f]{64}$/;

/** The engine's home for what the cloud lets this device do, named after the folder of whoever owns the work. */
export function deviceRuntimeHome(root: string, ownerRoot: string): string {
  const owner = resolve(ownerRoot);
  const names = relative(root, owner).split(sep);
  const [first, ...digests] = names;
  const isOwner = first === "cloud-local-runtime" && digests.length === 2;
  if (!isOwner || !digests.every((name) => digest.test(name))) {
    throw new Error("Invalid private Google runtime owner.");
  }
  if (privateRuntimeDirectory(root, names) !== owner) {
    throw new Error("A private Google runtime owner was redirected.");
  }
  return privateRuntimeDirectory(root, [
    ...join("runtime/zundra/acp/linked").split(sep),
    ...digests,
  ]);
}
