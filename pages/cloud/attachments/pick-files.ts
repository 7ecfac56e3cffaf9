import type { FolderEntry } from "./folder-entries.ts";

/** The user picks files; none if they think better of it. */
export const pickBrowserFiles = (): Promise<File[]> => pickWith((input) => (input.multiple = true));

/** The same for a folder, whose name begins the paths. */
export async function selectContextFiles(): Promise<FolderEntry[]> {
  const files = await pickWith((input) => (input.webkitdirectory = true));
  return files.map((file) => ({ path: file.webkitRelativePath || file.name, file }));
}

type PickFolder = (options: { mode: "read" }) => Promise<FileSystemDirectoryHandle>;

/** Not every browser can open a folder without reading all of it; null then, and when the user picks none. */
export async function selectContextDirectory(): Promise<FileSystemDirectoryHandle | null> {
  const { showDirectoryPicker } = globalThis as { showDirectoryPicker?: PickFolder };
  if (!showDirectoryPicker) return null;
  try {
    return await showDirectoryPicker({ mode: "read" });
  } catch (error) {
    if ((error as DOMException).name === "AbortError") return null;
    throw error;
  }
}

function pickWith(prepare: (input: HTMLInputElement) => void): Promise<File[]> {
  const input = document.createElement("input");
  input.type = "file";
  input.hidden = true;
  prepare(input);
  const picked = new Promise<File[]>((resolve, reject) => {
    input.addEventListener("change", () => resolve([...(input.files ?? [])]));
    input.addEventListener("cancel", () => resolve([]));
    document.body.append(input);
    try {
      input.click();
    } catch (error) {
      reject(error);
    }
  });
  return picked.finally(() => input.remove());
}
