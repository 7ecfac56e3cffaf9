import { InteractionsError } from "@zundra/gateway/interactions";
import type { GoogleClient } from "@zundra/gateway/research/google-client";
import { statusOf, text } from "../tool-answers.ts";
import type { ToolHandler } from "../tool-call.ts";
import { unavailableHint } from "../unavailable-hints.ts";
import { readOwnedFile } from "./authorized-media.ts";

/** Answers questions about files, pictures, recordings and videos. */
export const understandMedia: ToolHandler = async (call) => {
  const { tool, args, lease, signal } = call;
  const isMetadata = tool === "inspect_video" && args.mode === "metadata";
  const hasGoogle = lease.hasGoogleSource;
  const hint = unavailableHint(tool);
  // Texts and tables are read here, so documents go on without a model.
  if (!hasGoogle && !isMetadata && tool !== "read_document") return call.unavailable(hint);
  if (hasGoogle && !isMetadata) call.useProvider("gemini");
  let answer;
  try {
    answer = await call.gateway.understandMedia(tool, args, {
      client: hasGoogle ? call.googleClient() : noClient,
      model: call.model,
      signal,
      readPath: async (path) => ({ bytes: await readOwnedFile(lease.owner, path, signal) }),
      progress: (message) => call.progress(message),
      length: call.readingLength,
      videoMetadata: lease.videoMetadata,
    });
  } catch (error) {
    if (hasGoogle || statusOf(error) !== 402) throw error;
    return call.unavailable(hint);
  }
  call.checkActive();
  const { error, items } = answer;
  if (lease.notePayment(answer.httpStatus ?? error?.httpStatus) && error)
    return call.unavailable(hint, { items });
  const payload = {
    ...answer,
    ...(answer.source === "gemini" && { billing: lease.billingLabel }),
  };
  call.publish(payload);
  return {
    content: [text(answer.text)],
    structuredContent: payload,
    isError: error !== undefined,
  };
};

const refuse = (): Promise<never> =>
  Promise.reject(new InteractionsError(402, "No Google API source is available."));

/** For what must do without a model. */
const noClient: GoogleClient = {
  create: refuse,
  generateContent: refuse,
  withUploadedFiles: refuse,
};
