import { pathBaseName } from "@zundra/protocol/paths";
import type { ArtifactGroup } from "../../facts/artifacts/artifact-groups.ts";
import { displayPathParts } from "../../facts/artifacts/artifact-paths.ts";
import type { CanvasItem } from "../../facts/artifacts/canvas-item.ts";
import { deckTitle } from "../../facts/artifacts/slide-decks.ts";
import { shortenUuidName } from "../../facts/paths/tool-paths.ts";
import { projectDisplayTitle } from "../project/project-title.ts";

/** The name of an artifact where many are listed. */
export function artifactName({ primary, files }: ArtifactGroup): string {
  const { kind, title, isSlideDeck, filePath } = primary;
  if (kind === "project") return projectDisplayTitle(primary, files);
  if (kind === "image") return shortenUuidName(title);
  return isSlideDeck ? deckTitle(title, pathBaseName(filePath ?? "")) : title;
}

/** A file among others: its name, and the folder where it lies. */
export interface FileName {
  name: string;
  /** Without a slash at its end; "" for the folder of the chat or project itself. */
  folder: string;
  /** Both. */
  path: string;
}

export function fileName(item: CanvasItem, root: string | null | undefined): FileName {
  const { title, subtitle, filePath, isSlideDeck } = item;
  const { dir = "", base, rel } = displayPathParts(filePath, root) ?? {};
  const usual = base ?? subtitle ?? title;
  return {
    name: isSlideDeck ? deckTitle(title, base ?? subtitle ?? "") : usual,
    folder: dir.replace(/\/+$/, ""),
    path: rel ?? "",
  };
}

/** What the program keeps for itself is no place that anybody would know. */
const ownPlace = /(?:^|[\\/])zundra[\\/](?:[^]*[\\/])?artifacts[\\/]/i;

/** The path of an item, as a tooltip; its title where the path says nothing to the user. */
export const placeTooltip = ({ filePath, title }: CanvasItem): string =>
  filePath && !ownPlace.test(filePath) ? filePath : title;
