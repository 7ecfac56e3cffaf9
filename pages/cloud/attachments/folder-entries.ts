import { credentialPath } from "@zundra/protocol/secrets";

/** A file of a folder that the user has picked, or a folder in it without any. Paths begin below the picked one. */
export type FolderEntry = { path: string; file: File } | { path: string; directory: true };

/** What marks a folder whose content can be made again. */
const cacheTag = "Signature: 8a477f597d28d172789f06886806bc55";

const notThere = ["NotFoundError", "TypeMismatchError"];

async function fileIn(folder: FileSystemDirectoryHandle, name: string): Promise<File | undefined> {
  try {
    return await (await folder.getFileHandle(name)).getFile();
  } catch (error) {
    if (notThere.includes((error as DOMException).name)) return undefined;
    throw error;
  }
}

/** The library that comes with the compiler doesn't know it yet. */
const handlesIn = (folder: FileSystemDirectoryHandle) =>
  (
    folder as unknown as {
      values: () => AsyncIterable<FileSystemDirectoryHandle | FileSystemFileHandle>;
    }
  ).values();

/** Everything in the folder but secrets, histories, and what programs can make again. */
export async function* directoryFiles(
  folder: FileSystemDirectoryHandle,
  prefix = "",
): AsyncGenerator<FolderEntry, void, void> {
  let isEmpty = true;
  for await (const entry of handlesIn(folder)) {
    const path = prefix + entry.name;
    if (entry.name === ".git" || credentialPath(path)) continue;
    if (entry.kind === "file") {
      isEmpty = false;
      yield { path, file: await entry.getFile() };
    } else if (!(await canBeMadeAgain(folder, entry))) {
      isEmpty = false;
      yield* directoryFiles(entry, `${path}/`);
    }
  }
  if (isEmpty && prefix) yield { path: prefix.slice(0, -1), directory: true };
}

async function canBeMadeAgain(
  above: FileSystemDirectoryHandle,
  folder: FileSystemDirectoryHandle,
): Promise<boolean> {
  const tag = await fileIn(folder, "CACHEDIR.TAG");
  if ((await tag?.slice(0, cacheTag.length).text()) === cacheTag) return true;
  if (/^\.?venv$/.test(folder.name)) return (await fileIn(folder, "pyvenv.cfg")) !== undefined;
  return folder.name === "node_modules" && (await fileIn(above, "package.json")) !== undefined;
}
