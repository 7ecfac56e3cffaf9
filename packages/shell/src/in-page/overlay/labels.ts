import type { MenuRole } from "../../desktop-shell.ts";

/** Every word that menus and dialogs show of their own. `{name}` stands for a name. */
export const englishLabels = {
  ok: "OK",
  cancel: "Cancel",
  open: "Open",
  choose: "Choose",
  chooseNamed: "Choose “{name}”",
  save: "Save",
  create: "Create",
  replace: "Replace",

  chooseFile: "Open File",
  chooseFiles: "Open Files",
  chooseFolder: "Choose a Folder",
  saveAs: "Save As",
  newFolder: "New Folder",
  places: "Places",
  path: "Path",
  home: "Home",
  desktop: "Desktop",
  documents: "Documents",
  downloads: "Downloads",
  computer: "Computer",
  name: "Name",
  modified: "Modified",
  fileType: "File type",
  showHidden: "Show hidden files",

  emptyFolder: "This folder is empty.",
  nothingToChoose: "There is nothing to choose here.",
  forbidden: "You don't have permission for this folder.",
  missing: "This folder doesn't exist.",
  unavailable: "This folder can't be read.",
  taken: "“{name}” already exists.",
  invalidName: "This name can't be used.",
  notCreated: "The folder couldn't be created.",
  replaceDetail: "Replacing it overwrites what it contains now.",

  version: "Version {name}",
  applicationMenu: "Application menu",
  control: "Ctrl",
  shift: "Shift",
  alt: "Alt",
  super: "Super",

  about: "About",
  services: "Services",
  hide: "Hide",
  "hide-others": "Hide Others",
  "show-all": "Show All",
  quit: "Quit",
  close: "Close Window",
  undo: "Undo",
  redo: "Redo",
  cut: "Cut",
  copy: "Copy",
  paste: "Paste",
  "paste-and-match-style": "Paste and Match Style",
  delete: "Delete",
  "select-all": "Select All",
  reload: "Reload",
  "force-reload": "Force Reload",
  "developer-tools": "Toggle Developer Tools",
  "reset-zoom": "Actual Size",
  "zoom-in": "Zoom In",
  "zoom-out": "Zoom Out",
  "full-screen": "Toggle Full Screen",
  minimize: "Minimize",
  "zoom-window": "Zoom",
  front: "Bring All to Front",
  window: "Window",
  help: "Help",
} satisfies Record<MenuRole, string> & Record<string, string>;

export type LayerLabels = Record<keyof typeof englishLabels, string>;

export interface LayerWords {
  /** Such as "en" or "pt-BR": for dates, for sorting, and for screen readers. */
  language: string;
  rightToLeft: boolean;
  labels: LayerLabels;
}

export const englishWords: LayerWords = {
  language: "en",
  rightToLeft: false,
  labels: englishLabels,
};

export function fillName(label: string, name: string): string {
  return label.replace("{name}", () => name);
}
