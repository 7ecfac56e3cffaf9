import type { Translate } from "@zundra/localization/strings";

/** What showing a file in its folder is called: only a Mac has a Finder. */
export const revealLabel = (
  t: Translate,
  page: Readonly<Record<string, string | undefined>> = document.documentElement.dataset,
): string => (page.platform === "mac" ? t("chatMenu.showInFinder") : t("local.files.showInFolder"));
