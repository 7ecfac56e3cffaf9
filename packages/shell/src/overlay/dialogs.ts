import { homedir } from "node:os";
import { basename, dirname, isAbsolute, join } from "node:path";
import type { Dialogs, FileFilter, ShellWindow } from "../desktop-shell.ts";
import type { LayerWords } from "../in-page/overlay/labels.ts";
import type {
  AboutRequest,
  ChooserRequest,
  ChosenPaths,
  FileQuestions,
  MessageBoxRequest,
} from "../in-page/overlay/messages.ts";
import type { CreateHostWindow, LayerMessage, PageLayer } from "../page-layer.ts";
import { folders } from "./folders.ts";
import { findPlaces, isFolder } from "./places.ts";

interface Options {
  words: () => LayerWords;
  createHostWindow: CreateHostWindow;
  files?: FileQuestions;
}

export interface OverlayDialogs extends Dialogs {
  /** Resolves when the panel is closed again. */
  showAbout(
    window: ShellWindow | undefined,
    about: { name: string; version: string; credits?: string },
  ): Promise<void>;
}

type Without<Request> = Omit<Request, "words" | "alone">;
type Request = Without<MessageBoxRequest> | Without<AboutRequest> | Without<ChooserRequest>;

interface ChooserOptions {
  purpose: ChooserRequest["purpose"];
  title: string;
  message?: string | undefined;
  defaultPath?: string | undefined;
  filters?: readonly FileFilter[] | undefined;
  several?: boolean | undefined;
  mayCreateFolder: boolean;
  firstFolder?: string | undefined;
}

/** How many letters of 13 pixels fit in a line of a message box, and the height of its frame. */
const messageBoxSize = { width: 460, lineLength: 55, lineHeight: 20, frameHeight: 130 };

export function createDialogs(layer: PageLayer, options: Options): OverlayDialogs {
  const { words, createHostWindow, files = folders } = options;
  const openChoosers = new Map<number, ShellWindow>();
  let lastChooser = 0;
  /** Where the user chose last, for each purpose and each folder to begin with. */
  const lastFolders = new Map<string, string>();

  layer.onMessage((window, message) => {
    if (message.type !== "file-question") return;
    // Only an open chooser may look at the disk.
    if (openChoosers.get(Number(message.chooser)) !== window) return;
    void answerQuestion(files, message).then((value) =>
      layer.tell(window, { type: "file-answer", question: message.question, value }),
    );
  });

  /** Gives `null` when the user cancelled, or the page went away and took the dialog with it. */
  async function ask(
    window: ShellWindow | undefined,
    size: { title: string; width: number; height: number },
    request: Request,
    onWindow?: (window: ShellWindow) => void,
  ): Promise<unknown> {
    // A window whose page has crashed can show nothing.
    const alone = !window || !layer.reaches(window);
    const host = alone ? await createHostWindow(size) : window;
    onWindow?.(host);
    if (alone) host.show();
    try {
      return await layer.ask(host, { ...request, words: words(), alone });
    } catch {
      return null;
    } finally {
      if (alone) host.destroy();
    }
  }

  async function choose(
    window: ShellWindow | undefined,
    { firstFolder = homedir(), ...options }: ChooserOptions,
  ): Promise<string[] | undefined> {
    const { purpose, defaultPath, several = false, filters = [] } = options;
    const place = `${options.title}\n${firstFolder}`;
    const start = await findStart(defaultPath, lastFolders.get(place) ?? firstFolder, purpose);
    const chooser = ++lastChooser;
    const request: Without<ChooserRequest> = {
      ...options,
      type: "chooser",
      chooser,
      several,
      filters,
      places: await findPlaces(),
      folder: await files.list(start.folder),
      ...(start.name !== undefined && { name: start.name }),
    };
    const size = { title: options.title, width: 780, height: 560 };
    try {
      const answer = await ask(window, size, request, (host) => openChoosers.set(chooser, host));
      if (answer === null) return undefined;
      const { folder, names } = answer as ChosenPaths;
      lastFolders.set(place, folder);
      return names.length === 0 ? [folder] : names.map((name) => join(folder, name));
    } finally {
      openChoosers.delete(chooser);
    }
  }

  return {
    async showMessage(window, options) {
      const { type: kind = "none", buttons, defaultButton = 0, title = "" } = options;
      const { width, lineLength, lineHeight, frameHeight } = messageBoxSize;
      const text = `${options.message}\n${options.detail ?? ""}`.split("\n");
      const lines = text.reduce((sum, line) => sum + 1 + Math.floor(line.length / lineLength), 0);
      const height = Math.min(frameHeight + lines * lineHeight, 600);
      const { message, detail } = options;
      const answer = await ask(
        window,
        { title, width, height },
        { type: "message-box", kind, title, message, detail, buttons, defaultButton },
      );
      const whenCancelled = options.cancelButton ?? (buttons.length === 1 ? 0 : -1);
      return answer === null ? whenCancelled : Number(answer);
    },

    async chooseFiles(window, { folders, title, mayCreateFolder = false, ...options }) {
      const { labels } = words();
      const usualTitle = options.several ? labels.chooseFiles : labels.chooseFile;
      return choose(window, {
        ...options,
        purpose: folders ? "folders" : "files",
        title: title ?? (folders ? labels.chooseFolder : usualTitle),
        mayCreateFolder,
      });
    },

    async chooseSavePath(window, { title = words().labels.saveAs, ...options }) {
      const paths = await choose(window, {
        ...options,
        purpose: "save",
        title,
        mayCreateFolder: true,
      });
      return paths?.[0];
    },

    async showAbout(window, about) {
      const size = { title: about.name, width: 320, height: 170 };
      await ask(window, size, { type: "about", ...about });
    },
  };
}

async function answerQuestion(files: FileQuestions, message: LayerMessage): Promise<unknown> {
  const args: readonly unknown[] = Array.isArray(message.args) ? message.args : [];
  const [folder = "", name = "", extension = ""] = args.map(String);
  switch (message.method) {
    case "list":
      return files.list(folder, name);
    case "createFolder":
      return files.createFolder(folder, name);
    case "saveTarget":
      return files.saveTarget(folder, name, extension);
    default:
      return null;
  }
}

/** The folder that a chooser begins in, and the name that it selects or proposes. */
async function findStart(
  defaultPath: string | undefined,
  lastFolder: string,
  purpose: ChooserRequest["purpose"],
): Promise<{ folder: string; name?: string }> {
  if (!defaultPath) {
    // Who takes another folder wants one beside the last, and hardly one in it.
    const isBeside = purpose === "folders" && lastFolder !== homedir();
    return { folder: isBeside ? dirname(lastFolder) : lastFolder };
  }
  if (!isAbsolute(defaultPath)) return { folder: lastFolder, name: basename(defaultPath) };
  if (purpose !== "save" && (await isFolder(defaultPath))) return { folder: defaultPath };
  const folder = dirname(defaultPath);
  const name = basename(defaultPath);
  return { folder: (await isFolder(folder)) ? folder : lastFolder, name };
}
