import { bundleHtmlPreview } from "@zundra/protocol/html-bundle";
import type { FilePreview } from "@zundra/protocol/records/files";
import { cleanShareFile } from "./clean-share-file.ts";
import type { CleaningRules } from "./cleaning.ts";
import type { ShareAsset } from "./share-turns.ts";

const withSlashes = (path: string) => path.replaceAll("\\", "/").replace(/^\//, "");

/** A web page with what it takes from other files of its turn; nothing when it needs none. */
export async function framedPage(
  page: ShareAsset,
  bytes: Buffer,
  assets: readonly ShareAsset[],
  rules: CleaningRules,
): Promise<string | undefined> {
  const { name, path = name } = page;
  const beside = assets.filter(
    (asset) => asset.source === "generated" && asset.turnId === page.turnId && asset.path,
  );
  let secret: unknown;
  const read = async (asked: string): Promise<FilePreview> => {
    const file = beside.find((asset) => withSlashes(asset.path ?? "") === withSlashes(asked));
    if (!file) throw new Error("The page's turn made no such file.");
    const content = await cleanedOrTold(file.mime, await file.read());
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
  const cleanedOrTold = async (mime: string, content: Buffer) => {
    try {
      return await cleanShareFile(mime, content, rules);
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
