import type { OfficeArchive } from "./archive.ts";
import { attributeOf, elementsOf } from "./xml-text.ts";

/** Where the parts lie that belong to one of an office file, by the ids that it has for them. */
export function relatedParts(archive: OfficeArchive, part: string): ReadonlyMap<string, string> {
  const [, folder = "", name = ""] = /^(.*\/)?([^/]*)$/.exec(part) ?? [];
  const relations = elementsOf(archive.get(`${folder}_rels/${name}.rels`) ?? "", "relationship");
  return new Map(
    Array.from(relations, ({ attributes }) => {
      const target = attributeOf(attributes, "target") ?? "";
      const near = (folder + target).replace(/[^/]+\/\.\.\//g, "");
      const path = archive.has(near) ? near : target.replace(/^\/+/, "");
      return [attributeOf(attributes, "id") ?? "", path];
    }),
  );
}
