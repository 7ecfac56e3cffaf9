import { languages } from "@zundra/localization/languages";
import { englishLabels, type LayerWords } from "@zundra/shell/in-page/overlay/labels";
import { languageOfTexts, t } from "../texts.ts";

/** What menus and dialogs say by themselves, in the language of the moment. */
export function shellWords(): LayerWords {
  const language = languageOfTexts();
  const { direction } = languages.find(({ id }) => id === language) ?? {};
  return {
    language,
    rightToLeft: direction === "rtl",
    labels: { ...englishLabels, cancel: t("common.cancel"), save: t("common.save") },
  };
}
