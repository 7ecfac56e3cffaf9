import type { DownloadedImage } from "@zundra/gateway/research/image-search";
import { imageArtifactStem } from "@zundra/gateway/tools/images";
import { MediaInputError } from "@zundra/gateway/interactions";
import { isPublicReadUrl } from "@zundra/protocol/addresses";
import type { FoundImage } from "@zundra/protocol/tool-finds/images";
import { trimmedText } from "@zundra/protocol/values";
import { rasterMime } from "@zundra/system/raster-mime";
import { sha256 } from "@zundra/system/sha256";
import { failure } from "../tool-answers.ts";
import type { ToolCall, ToolHandler } from "../tool-call.ts";
import { requiredText } from "../tool-inputs.ts";
import { unavailableHint } from "../unavailable-hints.ts";

/** Finds pictures, and keeps them as files of the turn. */
export const searchImages: ToolHandler = async (call) => {
  const { args, lease } = call;
  const query = requiredText(args.query, "Image search query");
  const sourceUrls = sourcePages(args.source_urls);
  const hasGoogle = lease.hasGoogleSource;
  if (!sourceUrls && !hasGoogle) return refuse(call, query);
  if (hasGoogle) call.useProvider("gemini");
  const provenance = hasGoogle
    ? call.googleProvenance
    : { source: "web", billing: "Public websites (no model call)" };
  const pages = sourceUrls?.length;
  call.progress(
    pages
      ? `Reading images from ${pages} source page${pages === 1 ? "" : "s"}…`
      : `Searching high-resolution web images for "${query.slice(0, 50)}"...`,
  );
  const answer = await call.gateway.runGeminiImageSearch(
    query,
    hasGoogle ? call.googleClient() : undefined,
    call.signal,
    {
      sourceUrls,
      count: typeof args.count === "number" ? args.count : 4,
      aspectPreference: trimmedText(args.aspect_preference) || "any",
      saveImage: (image) => saveImage(call, image),
      onReview: (count) => call.progress(`Comparing ${count} downloaded images…`),
      onPreview: (images, otherImages, retrieval) =>
        call.preview({ ...provenance, query, images, otherImages, retrieval }),
    },
  );
  call.checkActive();
  const { text, error, errorCode, httpStatus, searchSuggestions, ...found } = answer;
  const isOutOfCredit = lease.notePayment(httpStatus);
  const trouble = error && {
    error: {
      code: errorCode ?? "image-retrieval-failed",
      ...(httpStatus !== undefined && { httpStatus }),
    },
  };
  const payload = { ...provenance, query, ...found, ...trouble };
  if (found.images.length + found.otherImages.length === 0) {
    const words = isOutOfCredit
      ? unavailableHint(call.tool)
      : emptyWords(Boolean(error), Boolean(sourceUrls));
    const empty = trouble ? {} : { emptyReason: found.emptyReason ?? "no-candidates" };
    return call.answer(words, { ...payload, ...empty }, Boolean(error));
  }
  const whole = { ...payload, text, ...(searchSuggestions && { searchSuggestions }) };
  return call.answer(text, whole, Boolean(error));
};

function sourcePages(given: unknown): string[] | undefined {
  if (given === undefined) return undefined;
  const pages = Array.isArray(given) ? given.map(trimmedText) : [];
  if (pages.length > 0 && pages.length <= 8 && pages.every(isPublicReadUrl)) return pages;
  throw new MediaInputError("Provide 1–8 public source page URLs.");
}

function refuse(call: ToolCall, query: string) {
  const httpStatus = call.lease.isOutOfCredit && { httpStatus: 402 };
  const error = { code: "image-search-unavailable", ...httpStatus };
  const payload = { query, images: [], otherImages: [], error };
  call.publish(payload);
  return failure(unavailableHint(call.tool), payload);
}

function emptyWords(hasFailed: boolean, hasPages: boolean): string {
  if (hasFailed) {
    return hasPages
      ? "Images could not be read from the supplied source pages."
      : "Google image retrieval did not complete.";
  }
  return hasPages
    ? "No downloadable images were found on the supplied source pages."
    : "No downloadable images were found for this query.";
}

/** Writes a picture into the turn's folder, once for the whole turn. Its file takes the place of its bytes. */
async function saveImage(call: ToolCall, image: DownloadedImage): Promise<FoundImage> {
  const { dataB64, ...found } = image;
  const bytes = Buffer.from(dataB64, "base64");
  const mimeType = rasterMime(bytes);
  if (!mimeType) throw new Error("The downloaded image could not be saved.");
  const digest = sha256(bytes);
  const { imageAssets } = call.lease;
  const known = imageAssets.get(digest);
  if (known) return { ...found, ...known, mimeType, assessment: undefined };
  const extension = mimeType === "image/jpeg" ? "jpg" : mimeType.slice("image/".length);
  const path = await call.save(extension, bytes, imageArtifactStem(found));
  const asset = { path, sha256: digest };
  imageAssets.set(digest, asset);
  return { ...found, ...asset, mimeType, assessment: undefined };
}
