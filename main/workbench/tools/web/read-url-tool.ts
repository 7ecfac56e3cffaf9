import { isRead } from "@zundra/gateway/research/url-reader";
import { trimmedText } from "@zundra/protocol/values";
import { failure } from "../tool-answers.ts";
import type { ToolHandler } from "../tool-call.ts";

const modes = ["auto", "source", "context"] as const;

/** Reads pages, and pays for Google only where they let nobody else in. */
export const readUrl: ToolHandler = async (call) => {
  const { args, lease, entry } = call;
  const asked = [args.url, ...(Array.isArray(args.urls) ? (args.urls as unknown[]) : [])];
  const urls = asked.map(trimmedText).filter(Boolean);
  if (urls.length === 0) return failure("At least one valid URL is required for read_url.");
  const focus = trimmedText(args.focus);
  const mode =
    modes.find((name) => name === args.mode) ?? (entry === "native" ? "auto" : "context");
  const hasGoogle = lease.hasGoogleSource;

  call.progress(`Reading ${urls.length} URL(s) & extracting social/community context...`);
  const answer = await call.gateway.runGeminiUrlReader(
    urls,
    focus,
    hasGoogle ? call.googleClient() : {},
    call.model,
    call.signal,
    (items, sources) => call.preview({ urls, focus, items, sources }),
    {
      transport: entry,
      mode,
      position: typeof args.position === "number" ? args.position : 0,
      length: call.readingLength,
      urlContextFallback: hasGoogle,
      onGoogleRequest: () => call.useProvider("gemini"),
    },
  );
  call.checkActive();
  const isOutOfCredit = lease.notePayment(answer.httpStatus);
  const { text, items, sources } = answer;
  const isEmpty = !text && items.length === 0 && sources.length === 0;
  if (isEmpty || (answer.error && items.length === 0)) {
    return failure("Could not read the requested URL(s).");
  }
  const reads = items.filter(({ retrievalStatus }) => isRead(retrievalStatus));
  const isPartial =
    reads.length < items.length || items.some((item) => item.retrievalStatus === "partial");
  const retrievalStatus = reads.length === 0 ? "failed" : isPartial ? "partial" : "read";
  const payload = {
    schemaVersion: answer.schemaVersion ?? 1,
    ...(answer.usedGoogleApi
      ? call.googleProvenance
      : { source: "web", billing: "Public websites/APIs (no model call)" }),
    urls,
    focus,
    text,
    items,
    sources,
    ...(isOutOfCredit &&
      reads.length === 0 && { error: { code: "google-source-unavailable", httpStatus: 402 } }),
    retrievalStatus,
  };
  const isError = retrievalStatus === "failed" && items.some((item) => item.retrievalStatus);
  return call.answer(text, payload, isError);
};
