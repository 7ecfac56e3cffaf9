import type { AttachmentItem } from "@zundra/protocol/records/attachment";
import type { WorkspaceApi } from "../../store/workspace-api.ts";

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

function base64Of(file: File): Promise<string> {
  return new Promise((resolve, reject) => {
    const reader = new FileReader();
    reader.addEventListener("load", () =>
      resolve(typeof reader.result === "string" ? reader.result.replace(/^[^,]*,/, "") : ""),
    );
    reader.addEventListener("error", () =>
      reject(reader.error ?? new Error("Could not read file.")),
    );
    reader.readAsDataURL(file);
  });
}

/** As the program takes them: by their path where they have one, else with all that is in them. */
export async function readFiles(
  files: readonly File[],
  chats: Paths | undefined,
): Promise<AttachmentItem[]> {
  const items = files.map(async (file, index): Promise<AttachmentItem | undefined> => {
    const name = file.name || `pasted-image-${index + 1}.png`;
    const path = pathOf(file, chats);
    if (path) return { path, name, mimeType: file.type };
    const dataBase64 = await base64Of(file);
    return dataBase64 ? { name, mimeType: file.type || "image/png", dataBase64 } : undefined;
  });
  return (await Promise.all(items)).filter((item) => item !== undefined);
}

export const holdsImage = (html: string): boolean => /<img\b[^>]*\ssrc\s*=/i.test(html);

/** An address or a picture's data: what stands beside a copied picture, and says no more than it. */
export const isRealText = (text: string): boolean =>
  text !== "" && !/^https?:\/\/\S+$/i.test(text) && !/^data:image\//i.test(text);
