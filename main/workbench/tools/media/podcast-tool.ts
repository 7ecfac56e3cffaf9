import type { Podcast } from "@zundra/protocol/tool-finds/podcasts";
import { trimmedText } from "@zundra/protocol/values";
import { failure } from "../tool-answers.ts";
import type { ToolHandler } from "../tool-call.ts";
import { requiredText } from "../tool-inputs.ts";
import { unavailableHint } from "../unavailable-hints.ts";

/** Speaks a conversation of two hosts. */
export const generatePodcast: ToolHandler = async (call) => {
  const { args, lease } = call;
  const topic = requiredText(args.topic, "Podcast topic");
  const hint = unavailableHint(call.tool);
  // A subscription alone pays for no speech.
  if (!lease.payment.key || lease.isOutOfCredit) return call.unavailable(hint);
  call.useProvider("gemini");
  call.progress("Generating 2-host dialogue & synthesizing Gemini TTS audio...");
  const texts = {
    title: args.title,
    hostA: args.host_a,
    hostB: args.host_b,
    language: args.language,
  };
  const given = Object.entries(texts).filter(([, value]) => trimmedText(value));
  const answer = await call.gateway.runGeminiPodcastGeneration(
    topic,
    call.googleClient("v1beta"),
    call.model,
    call.signal,
    {
      ...Object.fromEntries(given),
      ...(typeof args.duration_minutes === "number" && { durationMinutes: args.duration_minutes }),
      onProgress: (stage) => call.preview({ kind: "podcast", progress: { stage } }),
    },
  );
  call.checkActive();
  const { audioB64, error, errorCode = "speech-generation-failed", httpStatus, ...made } = answer;
  if (lease.notePayment(httpStatus)) return call.unavailable(hint);
  if (error || !audioB64) {
    const details = { code: errorCode, ...(httpStatus !== undefined && { httpStatus }) };
    return failure("Podcast audio synthesis did not complete.", { error: details });
  }
  const audioPath = await call.save("wav", Buffer.from(audioB64, "base64"));
  const { title = "Podcast", turns = [], durationSeconds, transcriptText = "" } = made;
  const podcast: Podcast = { title, audioPath, turns };
  const length = durationSeconds ? ` (${durationSeconds}s)` : "";
  const note = made.partialFailure ? " The audio ends before the script does." : "";
  return call.answer(
    `Generated 2-host AI Podcast "${title}"${length} saved to ${audioPath}.${note}\n\n${transcriptText}`,
    { ...call.googleProvenance, ...made, ...podcast, mimeType: "audio/wav" },
  );
};
