import { MediaInputError } from "@zundra/gateway/interactions";
import { distinctSources } from "../model-results.ts";
import { failure, text } from "../tool-answers.ts";
import type { ToolHandler } from "../tool-call.ts";
import { requiredText } from "../tool-inputs.ts";
import { unavailableHint } from "../unavailable-hints.ts";
import { startingPages } from "./starting-pages.ts";
import { lineFor } from "./web-search-tool.ts";

/** Finds places on Google Maps, and what the web says of them. */
export const searchPlaces: ToolHandler = async (call) => {
  const { args, lease } = call;
  const { mode = "auto", latitude, longitude } = args;
  if (mode !== "auto" && mode !== "maps") {
    throw new MediaInputError("Places mode must be auto or maps.");
  }
  if (typeof latitude !== typeof longitude) {
    throw new MediaInputError("Supply both latitude and longitude as numbers, or omit both.");
  }
  const { googleSearch, webSearchSidecar, urlContext } = lease.capabilities;
  const searches = mode === "auto" && googleSearch !== false && webSearchSidecar !== "off";
  const readsPages = mode === "auto" && urlContext !== false;
  const refusal = "Starting URLs require auto mode with URL Context enabled.";
  const urls = startingPages(args, readsPages, refusal);
  const query = requiredText(args.query, "Places query");
  const hint = unavailableHint(call.tool);
  if (!lease.hasGoogleSource || (mode === "maps" && !lease.payment.key)) {
    return call.unavailable(hint, { query });
  }
  call.useProvider("gemini");
  call.progress(`Searching Google Maps places & reviews for "${query.slice(0, 48)}"...`);
  const answer = await call.gateway.runGeminiPlacesSearch(
    query,
    call.googleClient(),
    call.model,
    call.signal,
    {
      latitude: latitude as number | undefined,
      longitude: longitude as number | undefined,
      googleSearch: searches,
      urlContext: readsPages,
      urls,
    },
  );
  call.checkActive();
  const { error, errorCode = "places-request-failed", httpStatus, ...found } = answer;
  if (lease.notePayment(httpStatus)) return call.unavailable(hint, { query });
  if (error) {
    const details = { code: errorCode, ...(httpStatus !== undefined && { httpStatus }) };
    return failure(error, { places: [], error: details });
  }
  const { places, sources, contextPages = [] } = found;
  const payload = {
    ...call.googleProvenance,
    query,
    mode,
    urls,
    ...found,
    sources,
    contextPages,
    queries: found.queries ?? [],
    mapsQueries: found.mapsQueries ?? [],
    enabledTools: found.enabledTools ?? ["google_maps"],
    usedTools: found.usedTools ?? [],
    partialFailure: found.partialFailure === true,
    groundingStatus: found.groundingStatus ?? (places.length > 0 ? "grounded" : "no-places"),
  };
  call.publish(payload);

  const { searchSuggestions: _suggestions, ...told } = payload;
  const pages = distinctSources(sources);
  const lines = [
    found.text,
    places.length > 0
      ? `Google Maps sources:\n${places.map(({ title, mapsUrl }) => `- ${title}: ${mapsUrl}`).join("\n")}`
      : "This search returned no verified Google Maps places. Attribute any web findings to their own sources.",
    pages.length > 0 && `Web sources:\n${pages.map(lineFor).join("\n")}`,
    contextPages.length > 0 &&
      `URL Context retrievals:\n${contextPages.map(({ url, status }) => `- ${url}: ${status}`).join("\n")}`,
    `Source: ${lease.billingLabel}. Synthesize the answer in the user’s language; preserve source attribution and unresolved gaps.`,
  ];
  return {
    content: [text(lines.filter(Boolean).join("\n\n"))],
    structuredContent: { ...told, sources: pages },
  };
};
