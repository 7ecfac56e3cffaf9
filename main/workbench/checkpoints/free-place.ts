import { existsSync } from "node:fs";
import { join, parse } from "node:path";

/** Where a second version of a file can stand: "ideas (1).txt" beside "ideas.txt". */
export function freePlaceBeside(path: string): string {
  const { dir, name, ext } = parse(path);
  for (let number = 1; ; number += 1) {
    const place = join(dir, `${name} (${number})${ext}`);
    if (!existsSync(place)) return place;
  }
}
