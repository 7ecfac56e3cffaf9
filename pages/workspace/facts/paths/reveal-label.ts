import type { Translate } from "@zundra/localization/strings";

type PageFacts = Readonly<Record<string, string | undefined>>;

// Only a Mac has a Finder.

/** What showing a file in its folder is called. */
export const revealLabel = (
  t: Translate,
  page: PageFacts = document.documentElement.dataset,
): string => t(page.platform === "mac" ? "chatMenu.showInFinder" : "local.files.showInFolder");

/** Said in the place of a file that the page can't show. */
export const noPreviewText = (
  t: Translate,
  page: PageFacts = document.documentElement.dataset,
): string => t(page.platform === "mac" ? "canvas.fileUnsupported" : "local.canvas.fileUnsupported");
