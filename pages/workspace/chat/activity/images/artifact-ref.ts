import { parseAddress } from "@zundra/protocol/addresses";
import { withoutPrivate } from "@zundra/protocol/paths";
import { decodedPath } from "../../../facts/paths/file-references.ts";

/** Where the program keeps what agents made, by the folders in which a file lies. */
const stores = [
  /(?:^|[\\/])\.zundra-artifacts[\\/]([^\\/]+)$/i,
  /artifacts[\\/]media[\\/][\da-f]{64}[\\/][\da-f]{64}[\\/]([^\\/]+)$/i,
  /zundra[\\/]artifacts[\\/][^\\/]+[\\/][^\\/]+[\\/]([^\\/]+)$/i,
];
const generatedName =
  /(?:^|[\\/])((?:[\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12}|zu-[a-z\d]+-[a-z\d]+)\.(?:png|jpe?g|webp|gif))$/i;

/** The same text for the many ways in which agents and tools write where an artifact lies. */
export function artifactRefKey(value: string | undefined): string {
  const given = (value ?? "").trim();
  if (/^https?:\/\//i.test(given)) {
    const url = parseAddress(given);
    if (!url) return given;
    url.hash = "";
    return url.href;
  }
  const written = given.replace(/^(?:file:\/\/|sandbox:(?:\/\/)?)/i, "");
  const path = withoutPrivate(decodedPath(written) ?? written)
    .replace(/^\/tmp\/zundra-cloud-lease-[\w-]+\/workspace\//, "")
    .replace(/^\/workspace\//, "")
    .replace(/^(?:\.\/)+/, "");
  for (const store of stores) {
    const name = store.exec(path)?.[1];
    if (name) return `.zundra-artifacts/${name}`;
  }
  return generatedName.exec(path)?.[1]?.toLowerCase() ?? path;
}
