import type { AttachmentItem } from "@zundra/protocol/records/attachment";
import type { WorkspaceApi } from "../../../store/workspace-api.ts";

type Paths = Pick<NonNullable<WorkspaceApi["chats"]>, "pathForFile">;

/** The files of what was dropped or pasted. */
export function filesOf(transfer: DataTransfer | null): File[] {
  const files = [...(transfer?.files ?? [])];
  if (files.length > 0) return files;
  return [...(transfer?.items ?? [])].flatMap((item) => {
    const file = item.kind === "file" ? item.getAsFile() : null;
    return file ? [file] : [];
  });
}

export const pathOf = (file: File, chats: Paths | undefined): string =>
  chats?.pathForFile?.(file) ?? "";

type DroppedItem = DataTransferItem & {
  getAsFileSystemHandle?: () => Promise<FileSystemHandle | null>;
};

/**
 * What is a folder among the dropped `files`, by its place. Where folders have no path, the browser gives a handle, but
 * only while they are being dropped.
 */
export function foldersOf(
  { items }: DataTransfer,
  files: readonly File[],
  chats: Paths | undefined,
): Promise<(FileSystemHandle | null)[]> {
  const dropped = [...items].filter(({ kind }) => kind === "file") as DroppedItem[];
  return Promise.all(
    files.map(async (file, index) => {
      if (pathOf(file, chats)) return null;
      const handle = await dropped[index]?.getAsFileSystemHandle?.().catch(() => null);
      return handle?.kind === "directory" ? handle : null;
    }),
  );
}

/**
 * Hands files over as the program takes them: by their path where they have one, else by an address that
 * holds until `use` is done.
 */
export async function withFiles(
  files: readonly File[],
  chats: Paths | undefined,
  use: (items: AttachmentItem[]) => Promise<void>,
  folders: readonly (FileSystemHandle | null)[] = [],
): Promise<void> {
  const addresses: string[] = [];
  const items = files.flatMap((file, index): AttachmentItem[] => {
    const name = file.name || `pasted-image-${index + 1}.png`;
    const path = pathOf(file, chats);
    if (path) return [{ path, name, mimeType: file.type }];
    const directory = folders[index];
    if (directory) return [{ directory }];
    if (file.size === 0) return [];
    const blobUrl = URL.createObjectURL(file);
    addresses.push(blobUrl);
    // Most source files have no type that a browser knows.
    const mimeType = file.type || (file.name ? "" : "image/png");
    return [{ name, mimeType, blobUrl }];
  });
  try {
    await use(items);
  } finally {
    for (const address of addresses) URL.revokeObjectURL(address);
  }
}

export const holdsImage = (html: string): boolean => /<img\b[^>]*\ssrc\s*=/i.test(html);

/** An address or a picture's data: what stands beside a copied picture, and says no more than it. */
export const isRealText = (text: string): boolean =>
  text !== "" && !/^https?:\/\/\S+$/i.test(text) && !/^data:image\//i.test(text);
