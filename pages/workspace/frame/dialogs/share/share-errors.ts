import { isRecord, textOf } from "@zundra/protocol/values";

interface ShareError {
  /** The key of its text. */
  text: string;
  /** What isn't as it was. */
  outdated?: "files" | "link";
  /** Files hold secrets that no message told of. */
  needsReview?: boolean;
}

/** By the code of the service, and by the words of who prepares a share. */
const known: readonly (readonly [RegExp, ShareError])[] = [
  [/share_asset_limit|exceed the share size limit/i, { text: "share.errorAssetLimit" }],
  [/share_transcript_too_large|exceeds the share limit/i, { text: "share.errorTranscriptLimit" }],
  [
    /shared_file_changed|file is unavailable/i,
    { text: "share.errorFileChanged", outdated: "files" },
  ],
  [/share_generation_changed/i, { text: "share.errorConcurrentUpdate", outdated: "link" }],
  [
    /share_secret_review_required|sensitive artifact content/i,
    { text: "share.errorSecretReview", needsReview: true },
  ],
  [/holds hidden details/i, { text: "local.share.errorHiddenDetails" }],
  [/choose_one_artifact|no_shareable_artifact/i, { text: "share.noArtifacts" }],
];

/** Why a link could not be made or changed; nothing where that isn't known. */
export function shareError(error: unknown): ShareError | undefined {
  const { code, message } = isRecord(error) ? error : {};
  for (const words of [textOf(code), textOf(message) || String(error)]) {
    const found = known.find(([pattern]) => pattern.test(words));
    if (found) return found[1];
  }
  return undefined;
}
