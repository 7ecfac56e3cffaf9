const ownWords = [
  "When a request is underspecified or open-ended, or leaves product, design, scope or technical choices with several valid options, call the AskUserQuestion tool first, with 2 to 4 structured choices, the recommended one first and marked “(Recommended)”, instead of guessing or asking in plain text. When the request is specific and actionable, go ahead directly.",
  "The tools of this application are registered with their own descriptions and billing.",
  "Use your own reasoning and the supplied attachments directly when they suffice, and `read_document` or the available inspection tools for documents, images, video or audio that need more analysis.",
  "Related inputs may share one request, and independent read-only tasks may run in parallel batches.",
  "Preserve tool errors and the actual source attribution.",
  "Don't read a media catalogue skill before you use tools.",
].join(" ");

/**
 * What every chat's agent is told beside its own instructions. It is the same in all turns, whatever their
 * mode, so that models can keep what they have read.
 */
export const systemPrompt = (instructions = ""): string =>
  [ownWords, instructions].filter(Boolean).join("\n\n");
