import { pathBaseName } from "@zundra/protocol/paths";
import type { CanvasItem } from "../../facts/artifacts/canvas-item.ts";
import { pathInList } from "../../facts/paths/workspace-paths.ts";

/** Names that say nothing of what is in the folder. */
const anyFolder = new RegExp(
  "^(?:public|dist|build|www|web|site|app|client|frontend|out|static|" +
    String.raw`\d{4}-\d{2}-\d{2}-[\da-f-]{6,36})$`,
  "i",
);
const indexPage = /^index\.x?html?$/i;

/** How a project is called: as its folder, or as its page where the folder is called like any. */
export function projectDisplayTitle(
  { title, projectEntries = [] }: CanvasItem,
  files: readonly CanvasItem[],
): string {
  if (!anyFolder.test(title.trim())) return title;
  const named = files.filter(
    (file) => file.kind === "html" && file.title !== file.subtitle && !indexPage.test(file.title),
  );
  const isEntry = ({ filePath = "" }: CanvasItem) => pathInList(projectEntries, filePath);
  const page = named.find(isEntry) ?? named[0];
  return page ? page.title || pathBaseName(page.filePath ?? "") : title;
}
