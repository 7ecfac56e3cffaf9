import { readdir } from "node:fs/promises";
import { extname, join, parse } from "node:path";
import type { ComputerApp, ComputerWindow } from "@zundra/protocol/records/computer";
import type { DesktopControl } from "./desktop-control.ts";
import { readIcons } from "./helper-answers.ts";

export interface ComputerAppsOptions {
  desktop: DesktopControl;
  listWindows: (includeMinimized: boolean) => Promise<readonly ComputerWindow[]>;
  /** Where applications lie, also one folder deeper. */
  folders: readonly string[];
}

/** How an application's entry in a folder ends. */
const endings: Readonly<Record<DesktopControl["platform"], readonly string[]>> = {
  darwin: [".app"],
  win32: [".lnk", ".exe"],
};

const iconSize = 64;
const iconsAtOnce = 128;

/** Nobody works in them, and the program itself is never used. */
const isUnwanted = (name: string) =>
  name === "" ||
  name.startsWith(".") ||
  /^(?:zundra|loginwindow)$/i.test(name) ||
  /\b(?:uninstaller|installer|helper)\b/i.test(name);

const folded = (text: string) => text.trim().toLowerCase();

/** The applications of this computer, from which the user chooses those that agents may not use. */
export class ComputerApps {
  readonly #options: ComputerAppsOptions;
  /** By path; an empty text where there is none. */
  readonly #icons = new Map<string, string>();

  constructor(options: ComputerAppsOptions) {
    this.#options = options;
  }

  async list(): Promise<ComputerApp[]> {
    const { folders, listWindows } = this.#options;
    const known = new KnownApps();
    const [installed, windows] = await Promise.all([
      Promise.all(folders.map((folder) => this.#appsIn(folder, true))),
      listWindows(true).catch(() => []),
    ]);
    for (const path of installed.flat()) known.add({ name: parse(path).name, path });
    for (const { appName, bundlePath } of windows) {
      known.add({ name: appName, running: true, ...(bundlePath && { path: bundlePath }) });
    }
    const { compare } = new Intl.Collator(undefined, { sensitivity: "base" });
    const apps = known.apps.toSorted((one, other) => compare(one.name, other.name));
    const icons = await this.#iconsOf(apps.flatMap(({ path }) => path ?? []));
    return apps.map((app) => withIcon(app, icons.get(app.path ?? "")));
  }

  /** The application at a path that the user has chosen. */
  async at(path: string): Promise<ComputerApp | null> {
    const name = parse(path).name.trim();
    if (!name) return null;
    return withIcon({ name, path }, (await this.#iconsOf([path])).get(path));
  }

  /** What can't be read has none. */
  async #appsIn(folder: string, isOutermost: boolean): Promise<string[]> {
    const accepted = endings[this.#options.desktop.platform];
    const entries = await readdir(folder, { withFileTypes: true }).catch(() => []);
    const found = entries
      .filter(({ name }) => !name.startsWith("."))
      .map(async (entry) => {
        const path = join(folder, entry.name);
        if (accepted.includes(extname(entry.name).toLowerCase())) return [path];
        return entry.isDirectory() && isOutermost ? this.#appsIn(path, false) : [];
      });
    return (await Promise.all(found)).flat();
  }

  /** Each path is looked at once, unless that fails. */
  async #iconsOf(paths: readonly string[]): Promise<ReadonlyMap<string, string>> {
    const missing = [...new Set(paths)].filter((path) => !this.#icons.has(path));
    for (let from = 0; from < missing.length; from += iconsAtOnce) {
      const some = missing.slice(from, from + iconsAtOnce);
      const question = { paths: some, size: iconSize };
      const answer = await this.#options.desktop.ask(["icons"], question).then(
        (icons) => new Map(readIcons(icons)),
        () => undefined,
      );
      if (answer) for (const path of some) this.#icons.set(path, answer.get(path) ?? "");
    }
    return this.#icons;
  }
}

const withIcon = (app: ComputerApp, iconDataUrl: string | undefined): ComputerApp =>
  iconDataUrl ? { ...app, iconDataUrl } : app;

/** One entry for each application, however often it is found. */
class KnownApps {
  readonly #all = new Set<ComputerApp>();
  readonly #byName = new Map<string, ComputerApp>();
  readonly #byPath = new Map<string, ComputerApp>();

  get apps(): ComputerApp[] {
    return [...this.#all];
  }

  add({ name: given, path, running }: ComputerApp): void {
    const name = given.trim();
    if (isUnwanted(name)) return;
    const known = this.#byName.get(folded(name)) ?? (path && this.#byPath.get(folded(path)));
    const app: ComputerApp = known || { name };
    this.#all.add(app);
    if (path && !app.path) app.path = path;
    if (running) app.running = true;
    // An open window says best what the application is called.
    if (running && !this.#byName.has(folded(name))) app.name = name;
    this.#byName.set(folded(app.name), app);
    if (app.path) this.#byPath.set(folded(app.path), app);
  }
}
