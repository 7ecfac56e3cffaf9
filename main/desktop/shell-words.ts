import { keyNames } from "@zundra/localization/key-names";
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
    labels: { ...englishLabels, ...keyNames(language), ...dialogWords() },
  };
}

/** Menus bring their own. What a dialog says seldom is English still. */
const dialogWords = () => ({
  cancel: t("common.cancel"),
  save: t("common.save"),
  open: t("integrations.openApp"),
  create: t("shell.createProject"),
  replace: t("general.replaceKey"),
  choose: t("local.dialog.choose"),
  chooseNamed: t("local.chooser.choose", { name: "{name}" }),
  chooseFolder: t("local.dialog.chooseFolder"),
  newFolder: t("local.dialog.newFolder"),
  home: t("local.dialog.home"),
  documents: t("canvas.group.documents"),
  downloads: t("browser.downloads"),
  computer: t("devices.computer"),
  name: t("rename.label"),
  modified: t("local.dialog.modified"),
  showHidden: t("local.dialog.showHidden"),
  emptyFolder: t("local.dialog.nothing"),
  nothingToChoose: t("local.dialog.nothing"),
  taken: t("local.dialog.taken", { name: "{name}" }),
  replaceDetail: t("local.dialog.replaceDetail"),
});
