import { isDirectQuery } from "@zundra/gateway/research/media-search";
import { textStart, trimmedText } from "@zundra/protocol/values";
import { failure } from "../tool-answers.ts";
import type { ToolHandler } from "../tool-call.ts";
import { requiredText } from "../tool-inputs.ts";
import { unavailableHint } from "../unavailable-hints.ts";

const longestName = 240;

/** Finds music and podcasts that their platforms vouch for. */
export const searchAudio: ToolHandler = async (call) => {
  const { args, lease } = call;
  const query = requiredText(args.query, "Audio query");
  const needsGoogle = !isDirectQuery(query);
  if (needsGoogle && !lease.hasGoogleSource) {
    return call.unavailable(unavailableHint(call.tool), { query });
  }
  if (needsGoogle) call.useProvider("gemini");
  const provenance = needsGoogle ? call.googleProvenance : { source: "provider" };
  call.progress(`Searching music & podcasts for "${query.slice(0, 52)}"...`);
  const answer = await call.gateway.runGeminiAudioSearch(
    query,
    needsGoogle ? call.googleClient() : undefined,
    call.model,
    call.signal,
    {
      kind: trimmedText(args.kind) || "auto",
      platform: trimmedText(args.platform) || "auto",
      count: typeof args.count === "number" ? args.count : 2,
      title: textStart(trimmedText(args.title), longestName),
      creator: textStart(trimmedText(args.creator), longestName),
      onPreview: (tracks) => call.preview({ ...provenance, query, tracks }),
    },
  );
  call.checkActive();
  const { text, tracks, error, errorCode = "audio-discovery-failed", httpStatus } = answer;
  const { searchSuggestions, usedGoogleApi } = answer;
  const isOutOfCredit = lease.notePayment(httpStatus);
  if (error && tracks.length === 0) {
    const payload = {
      query,
      tracks: [],
      error: { code: errorCode, ...(httpStatus !== undefined && { httpStatus }) },
      ...(usedGoogleApi && call.googleProvenance),
    };
    call.publish(payload);
    return failure(isOutOfCredit ? unavailableHint(call.tool) : error, payload);
  }
  const paid = usedGoogleApi ? call.googleProvenance : { source: "provider" };
  return call.answer(text, {
    ...paid,
    query,
    text,
    tracks,
    ...(searchSuggestions && { searchSuggestions }),
  });
};
