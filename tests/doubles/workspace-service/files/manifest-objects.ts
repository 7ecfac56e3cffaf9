import type { CasManifest } from "@zundra/protocol/manifest";

export interface StoredObject {
  sha256: string;
  size: number;
}

/** Everything that has to be stored for a manifest, each once; with the committed versions of changed files where they count. */
export function objectsOf(
  { entries, packs = [], gitState }: CasManifest,
  hasBases = false,
): StoredObject[] {
  const files = entries.flatMap((entry): readonly StoredObject[] => {
    if (entry.tier === "A") return entry.packSha256 ? [] : [entry];
    if (entry.tier === "C") return entry.chunks ?? [entry];
    if (entry.tier !== "E") return [];
    return entry.chunks ?? [{ sha256: entry.ciphertextSha256, size: entry.ciphertextSize }];
  });
  const bundle = gitState?.bundle;
  const { ciphertextSha256: sha256 = bundle?.sha256, ciphertextSize: size = bundle?.size } = {
    ...bundle,
  };
  const history = bundle ? (bundle.chunks ?? [{ sha256: sha256!, size: size! }]) : [];
  const bases = Object.values((hasBases && gitState?.headBaseBlobs) || {}).filter(
    (blob): blob is StoredObject => typeof blob === "object",
  );
  const all = [...packs, ...files, ...history, ...bases];
  return [...new Map(all.map((object) => [object.sha256, object])).values()].map(
    ({ sha256, size }) => ({ sha256, size }),
  );
}
