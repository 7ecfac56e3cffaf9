import { drawMessageBox, drawNewFolder, buttonRow, showDialog } from "./dialogs.ts";
import { button, element } from "./element.ts";
import { FileList } from "./file-list.ts";
import { filterEntries, sortEntries, type SortOrder } from "./folder-view.ts";
import { fillName } from "./labels.ts";
import type {
  ChooserRequest,
  ChosenPaths,
  FileQuestions,
  FolderEntry,
  FolderListing,
} from "./messages.ts";
import { PathBar } from "./path-bar.ts";
import type { Draw, Surface } from "./stage.ts";

export function drawChooser(request: ChooserRequest, files: FileQuestions): Draw<ChosenPaths> {
  return (surface) => new Chooser(surface, request, files).start();
}

class Chooser {
  readonly #surface: Surface<ChosenPaths>;
  readonly #request: ChooserRequest;
  readonly #files: FileQuestions;

  readonly #list: FileList;
  readonly #note = element("p", { role: "status", class: "note" });
  readonly #place = element("p", { role: "status", class: "heard" });
  readonly #path: PathBar;
  readonly #places: readonly HTMLButtonElement[];
  readonly #nameField: HTMLInputElement;
  readonly #filter: HTMLSelectElement;
  readonly #withHidden = element("input", { type: "checkbox" });
  readonly #sorters: Record<SortOrder, HTMLButtonElement>;
  readonly #newFolder: HTMLButtonElement;
  readonly #accept: HTMLButtonElement;

  #folder: FolderListing;
  #order: SortOrder = "name";
  /** Counts the user's steps: an answer to an earlier one comes too late. */
  #step = 0;

  constructor(surface: Surface<ChosenPaths>, request: ChooserRequest, files: FileQuestions) {
    this.#surface = surface;
    this.#request = request;
    this.#files = files;
    this.#folder = request.folder;
    const { labels, language } = surface.words;
    const { purpose, filters } = request;

    this.#list = new FileList({
      label: labels.name,
      language,
      several: request.several,
      onSelect: () => this.#selectionChanged(),
      onOpen: (entry) => this.#openEntry(entry),
    });
    this.#list.element.addEventListener("keydown", (event) => this.#handleKey(event));
    this.#path = new PathBar({
      label: labels.path,
      onStep: (path) => void this.#goTo(path),
      onTyped: (path) => void this.#goToTyped(path),
      onClosed: () => this.#list.element.focus(),
    });
    this.#places = request.places.map(({ label, name, path }) =>
      button(name ?? labels[label], {}, () => void this.#goTo(path)),
    );
    this.#nameField = element("input", {
      type: "text",
      spellcheck: "false",
      "aria-label": labels.name,
    });
    this.#nameField.addEventListener("input", () => this.#updateAccept());
    this.#filter = element(
      "select",
      { "aria-label": labels.fileType, hidden: filters.length < 2 },
      ...filters.map((filter) => element("option", {}, filter.name)),
    );
    this.#filter.addEventListener("change", () => this.#refresh());
    this.#withHidden.addEventListener("change", () => this.#refresh());
    this.#sorters = {
      name: button(labels.name, {}, () => this.#sort("name")),
      newest: button(labels.modified, {}, () => this.#sort("newest")),
    };
    this.#newFolder = button(labels.newFolder, { hidden: !request.mayCreateFolder }, () => {
      void this.#createFolder();
    });
    const action = { files: labels.open, folders: labels.choose, save: labels.save }[purpose];
    this.#accept = button(action, { class: "default" }, () => void this.#acceptChoice());
  }

  start(): void {
    const { title, message, purpose, alone, name } = this.#request;
    const { labels } = this.#surface.words;
    const dialog = element(
      "div",
      { role: "dialog", "aria-modal": "true", "aria-label": title, class: "dialog chooser" },
      element("h1", {}, title),
      message && element("p", { class: "message" }, message),
      purpose === "save" && element("label", { class: "save-name" }, labels.name, this.#nameField),
      element("div", { class: "bar" }, this.#path.element, this.#newFolder),
      element(
        "div",
        { class: "columns" },
        element("nav", { class: "places", "aria-label": labels.places }, ...this.#places),
        element(
          "div",
          { class: "files" },
          element("div", { class: "heads" }, this.#sorters.name, this.#sorters.newest),
          this.#list.element,
          this.#note,
          this.#place,
        ),
      ),
      element(
        "div",
        { class: "foot" },
        element("label", {}, this.#withHidden, labels.showHidden),
        this.#filter,
        buttonRow(
          button(labels.cancel, {}, () => this.#surface.close()),
          this.#accept,
        ),
      ),
    );
    dialog.addEventListener("keydown", (event) => {
      if (event.key === "/" || event.key === "~") this.#writePath(event, event.key);
    });
    dialog.addEventListener("paste", (event) => {
      const [line] = event.clipboardData?.getData("text/plain").trim().split("\n") ?? [];
      if (line) this.#writePath(event, line);
    });
    showDialog(this.#surface, dialog, { alone, defaultButton: this.#accept });
    this.#show(this.#folder, name);
    if (purpose !== "save") {
      // Nobody has gone there yet.
      this.#list.element.focus({ focusVisible: false });
      return;
    }
    this.#nameField.value = name ?? "";
    this.#updateAccept();
    this.#nameField.focus();
    const ending = this.#nameField.value.lastIndexOf(".");
    this.#nameField.setSelectionRange(0, ending > 0 ? ending : this.#nameField.value.length);
  }

  #handleKey(event: KeyboardEvent): void {
    const [parent, current] = this.#folder.steps.slice(-2);
    if (event.key === "Backspace" || (event.altKey && event.key === "ArrowUp")) {
      if (parent && current) void this.#goTo(parent.path, "", current.name);
    }
  }

  /** Takes the beginning of a path wherever nothing else is written. */
  #writePath(event: Event, path: string): void {
    const isText = event.target instanceof HTMLInputElement && event.target.type === "text";
    if (isText || event.defaultPrevented) return;
    event.preventDefault();
    this.#path.write(path);
  }

  async #goTo(folder: string, entry?: string, selectedName?: string): Promise<void> {
    const step = ++this.#step;
    const listing = await this.#files.list(folder, entry);
    if (step === this.#step) this.#show(listing, selectedName);
  }

  /** Goes to a folder, or selects a file in its own. */
  async #goToTyped(typed: string): Promise<void> {
    const step = ++this.#step;
    const home = this.#request.places.find(({ label }) => label === "home");
    // Some systems copy a path in quotes.
    const plain = typed.replace(/^"(.*)"$/, "$1");
    const path = plain.replace(/^~(?=$|[/\\])/, () => home?.path ?? "~");
    const target = await this.#files.list(this.#folder.path, path);
    const [parent, last] = target.steps.slice(-2);
    const around = target.problem && parent && (await this.#files.list(parent.path));
    if (step !== this.#step) return;
    const file =
      around && around.entries.find(({ name, folder }) => !folder && name === last?.name);
    if (!file) {
      this.#show(target);
      return;
    }
    if (file.name.startsWith(".")) this.#withHidden.checked = true;
    this.#show(around, file.name);
  }

  #show(folder: FolderListing, selectedName?: string): void {
    this.#folder = folder;
    this.#path.show(folder);
    // Those who hear the dialog learn where they are.
    this.#list.element.ariaLabel = this.#place.textContent = folder.steps.at(-1)?.name ?? "";
    for (const [index, { path }] of this.#request.places.entries()) {
      this.#places[index]?.setAttribute("aria-current", String(path === folder.path));
    }
    this.#newFolder.disabled = folder.problem !== undefined;
    this.#refresh(selectedName);
    // The step that was pressed is gone, and the focus with it.
    if (!this.#surface.root.querySelector(":focus")) this.#list.element.focus();
  }

  #sort(order: SortOrder): void {
    this.#order = order;
    this.#refresh();
  }

  #refresh(selectedName?: string): void {
    const { purpose, filters } = this.#request;
    const { labels, language } = this.#surface.words;
    const { entries, problem } = this.#folder;
    const shown = filterEntries(entries, {
      withHidden: this.#withHidden.checked,
      foldersOnly: purpose === "folders",
      extensions: filters[this.#filter.selectedIndex]?.extensions,
    });
    this.#list.show(sortEntries(shown, this.#order, language), selectedName);
    const nothing = entries.length === 0 ? labels.emptyFolder : labels.nothingToChoose;
    // A folder without others in it can be taken itself.
    const isInVain = shown.length === 0 && purpose !== "folders";
    this.#note.textContent = problem ? labels[problem] : isInVain ? nothing : "";
    for (const [order, sorter] of Object.entries(this.#sorters)) {
      sorter.ariaPressed = String(order === this.#order);
    }
  }

  #selectionChanged(): void {
    const [entry] = this.#list.selected;
    if (this.#request.purpose === "save" && entry && !entry.folder) {
      this.#nameField.value = entry.name;
    }
    this.#updateAccept();
  }

  #updateAccept(): void {
    const { purpose } = this.#request;
    const isReady = {
      files: this.#list.selected.length > 0,
      folders: !this.#folder.problem,
      save: this.#nameField.value.trim() !== "",
    };
    this.#accept.disabled = !isReady[purpose];
    if (purpose === "folders") this.#accept.textContent = this.#nameOfChoice();
  }

  /** Without a selection the folder is taken that the list shows. */
  #nameOfChoice(): string {
    const { labels } = this.#surface.words;
    const [first = this.#folder.steps.at(-1), ...others] = this.#list.selected;
    return first && others.length === 0 ? fillName(labels.chooseNamed, first.name) : labels.choose;
  }

  #openEntry(entry: FolderEntry): void {
    if (entry.folder) void this.#goTo(this.#folder.path, entry.name);
    else void this.#acceptChoice();
  }

  async #acceptChoice(): Promise<void> {
    const { purpose } = this.#request;
    const { selected } = this.#list;
    if (purpose === "save") {
      await this.#save();
      return;
    }
    const names = selected
      .filter((entry) => entry.folder === (purpose === "folders"))
      .map((entry) => entry.name);
    const [first] = selected;
    if (purpose === "files" && names.length === 0) {
      if (first) await this.#goTo(this.#folder.path, first.name);
      return;
    }
    this.#surface.close({ folder: this.#folder.path, names });
  }

  async #save(): Promise<void> {
    const step = ++this.#step;
    const { labels } = this.#surface.words;
    const extension = this.#request.filters[this.#filter.selectedIndex]?.extensions[0];
    const typed = this.#nameField.value.trim();
    const target = await this.#files.saveTarget(this.#folder.path, typed, extension);
    if (step !== this.#step) return;
    if (target.problem) {
      this.#note.textContent = labels[target.problem];
      return;
    }
    if (target.taken === "folder") {
      await this.#goTo(target.folder, target.name);
      return;
    }
    if (target.taken === "file" && !(await this.#mayReplace(target.name))) return;
    this.#surface.close({ folder: target.folder, names: [target.name] });
  }

  async #mayReplace(name: string): Promise<boolean> {
    const { labels } = this.#surface.words;
    const answer = await this.#surface.ask(
      drawMessageBox({
        kind: "warning",
        message: fillName(labels.taken, name),
        detail: labels.replaceDetail,
        buttons: [labels.cancel, labels.replace],
        defaultButton: 0,
        alone: false,
      }),
    );
    return answer === 1;
  }

  async #createFolder(): Promise<void> {
    const { path } = this.#folder;
    const name = await this.#surface.ask(
      drawNewFolder((name) => this.#files.createFolder(path, name)),
    );
    if (name) await this.#goTo(path, name);
  }
}
