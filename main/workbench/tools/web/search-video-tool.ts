import { isDirectQuery } from "@zundra/gateway/research/media-search";
import { MediaInputError } from "@zundra/gateway/interactions";
import { textOf, trimmedText } from "@zundra/protocol/values";
import { failure } from "../tool-answers.ts";
import type { ToolCall, ToolHandler } from "../tool-call.ts";
import { requiredText } from "../tool-inputs.ts";
import { unavailableHint, videoTimelineHint } from "../unavailable-hints.ts";

type Fields = Record<string, unknown>;

/** Finds videos that their platforms vouch for, and has Google watch one if that is wanted. */
export const searchVideo: ToolHandler = async (call) => {
  const { args, lease } = call;
  const query = requiredText(args.query, "Video query");
  const analyzeTimeline = args.analyze_timeline === true;
  const isDirect = isDirectQuery(query);
  const needsGoogle = analyzeTimeline || !isDirect;
  const hint = isDirect && analyzeTimeline ? videoTimelineHint : unavailableHint(call.tool);
  if (needsGoogle && !lease.hasGoogleSource) return call.unavailable(hint, { query });
  const { count = 4 } = args;
  if (typeof count !== "number" || !Number.isInteger(count) || count < 1 || count > 12) {
    throw new MediaInputError("Choose a video count from 1 to 12.");
  }
  if (needsGoogle) call.useProvider("gemini");
  const provenance = needsGoogle ? call.googleProvenance : { source: "provider" };
  call.progress(
    analyzeTimeline
      ? `Searching video & analyzing multimodal timeline for "${query.slice(0, 48)}"...`
      : `Searching official video embeds for "${query.slice(0, 56)}"...`,
  );
  const answer = await call.gateway.runGeminiVideoSearch(
    query,
    needsGoogle ? call.googleClient() : undefined,
    call.model,
    call.signal,
    {
      platform: trimmedText(args.platform) || "auto",
      analyzeTimeline,
      complexity: textOf(args.complexity) || undefined,
      focus: textOf(args.focus),
      count,
      excludeUrls: lease.discoveredVideos,
      onProgress: (progress) => call.preview({ ...provenance, query, progress }),
      onPreview: (videos) => call.preview({ ...provenance, query, videos }),
    },
  );
  call.checkActive();
  remember(call, [...answer.videos, ...(answer.otherVideos ?? [])], answer.videos);
  const status = answer.httpStatus ?? answer.analysisHttpStatus;
  const isOutOfCredit = lease.notePayment(status);
  const {
    text,
    error,
    errorCode = "video-discovery-failed",
    httpStatus,
    usedGoogleApi,
    analysisErrorCode,
    analysisHttpStatus,
    ...found
  } = answer;
  const paid = usedGoogleApi ? call.googleProvenance : { source: "provider" };
  if (error && found.videos.length === 0) {
    const payload = {
      query,
      videos: [],
      error: { code: errorCode, ...(httpStatus !== undefined && { httpStatus }) },
      ...(usedGoogleApi && call.googleProvenance),
    };
    call.publish(payload);
    return failure(isOutOfCredit ? hint : error, payload);
  }
  const analysisError = analysisErrorCode && {
    code: analysisErrorCode,
    ...(analysisHttpStatus !== undefined && { httpStatus: analysisHttpStatus }),
  };
  const payload = {
    ...paid,
    query,
    text,
    ...found,
    analysisStatus: found.analysisStatus ?? "not-requested",
    ...(analysisError && { analysisError }),
  };
  const isUnwatched = isOutOfCredit && isDirect && analyzeTimeline;
  return call.answer(isUnwatched ? `${text}\n\n${videoTimelineHint}` : text, payload);
};

/** The next search of the turn brings others, and whoever asks about one of these gets its title. */
function remember({ lease }: ToolCall, all: readonly Fields[], returned: readonly Fields[]): void {
  for (const { url } of returned) lease.discoveredVideos.add(textOf(url));
  for (const video of all) if (video.title) lease.videoMetadata.set(textOf(video.url), video);
}
