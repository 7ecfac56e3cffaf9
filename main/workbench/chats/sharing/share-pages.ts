import { bundleHtmlPreview } from "@zundra/protocol/html-bundle";
import type { FilePreview } from "@zundra/protocol/records/files";
import { hasShareSecret } from "@zundra/protocol/sharing";
import type { ShareAsset } from "./share-turns.ts";

interface Cleaning {
  clean: (text: string) => string;
  /** Covers secrets; without it a file that holds one isn't shared. */
  redact: boolean;
}

const textType =
  /^(?:text\/|image\/svg|application\/(?:json|javascript)|application\/octet-stream$)/;
const looksBinary = (bytes: Buffer) => bytes.subarray(0, 8192).includes(0);

export const needsReview = "Review sensitive artifact content before sharing.";

/** A file as it goes out: a text without secrets and private paths, all else as it is. */
export function cleanShareFile(mime: string, bytes: Buffer, { clean, redact }: Cleaning): Buffer {
  if (!textType.test(mime) || looksBinary(bytes)) return bytes;
  const text = bytes.toString();
  if (!redact && hasShareSecret(text)) throw new Error(needsReview);
  const cleaned = clean(text);
  return cleaned === text ? bytes : Buffer.from(cleaned);
}

const withSlashes = (path: string) => path.replaceAll("\\", "/").replace(/^\//, "");

/** A web page with what it takes from other files of its turn; nothing when it needs none. */
export async function framedPage(
  page: ShareAsset,
  bytes: Buffer,
  assets: readonly ShareAsset[],
  cleaning: Cleaning,
): Promise<string | undefined> {
  const { name, path = name } = page;
  const beside = assets.filter(
    (asset) => asset.source === "generated" && asset.turnId === page.turnId && asset.path,
  );
  let secret: unknown;
  const read = async (asked: string): Promise<FilePreview> => {
    const file = beside.find((asset) => withSlashes(asset.path ?? "") === withSlashes(asked));
    if (!file) throw new Error("The page's turn made no such file.");
    const content = cleanedOrTold(file.mime, await file.read());
    const { mime } = file;
    return {
      path: asked,
      name: file.name,
      ext: /\.[^.]*$/.exec(asked)?.[0] ?? `.${asked}`,
      size: content.length,
      ...(mime.startsWith("image/")
        ? { kind: "image", dataUrl: `data:${mime};base64,${content.toString("base64")}` }
        : { kind: "text", content: content.toString(), truncated: false }),
    };
  };
  // Whoever bundles takes a file that can't be read for a missing one.
  const cleanedOrTold = (mime: string, content: Buffer) => {
    try {
      return cleanShareFile(mime, content, cleaning);
    } catch (error) {
      secret = error;
      throw error;
    }
  };
  const { previewContent } = await bundleHtmlPreview(
    {
      path,
      name,
      kind: "text",
      ext: ".html",
      size: bytes.length,
      content: bytes.toString(),
      truncated: false,
    },
    read,
  );
  if (secret !== undefined) throw secret;
  return previewContent;
}
