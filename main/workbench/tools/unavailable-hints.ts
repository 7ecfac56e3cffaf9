const heading =
  "Google API discovery is unavailable for this turn: no Google API source can pay for it (HTTP 402 means Zundra credits are used up).";

const webSearch = `${heading} Use your built-in search_web tool (or read_url with mode=source for known URLs) instead; do not retry managed web_search in this turn.`;
const videoUrls = `${heading} Use your web search to find direct video page URLs on the requested platform (YouTube, Bilibili and others), then call search_video with each exact URL as query, using batch for several. Provider metadata is verified without a model call. Do not retry search_video with a text query in this turn. Timeline analysis needs a Google API source.`;
const audioUrls = `${heading} Use your web search to find direct item URLs (Spotify, Apple Music, Apple Podcasts, YouTube Music, SoundCloud and others), then call search_audio with each exact URL as query, using batch for several. Provider metadata is verified without a model call. Do not retry search_audio with a text query in this turn.`;
const places = `${heading} Google Maps places cannot be verified in this turn. Use your web search for place information, cite those web sources and state that Maps links, ratings and coordinates were not verified. Do not retry search_places in this turn.`;
const document = `${heading} Read authorized local PDF, text or document files directly with your native read_file tool instead (spreadsheet cells and formulas still work locally when passing only spreadsheet or text paths to read_document). Do not retry read_document on PDF or binary documents in this turn.`;
const images = `${heading} Call read_images with the same authorized local image paths to load their pixels directly into your own model context and analyze them yourself. Do not retry inspect_images in this turn.`;
const audio = `${heading} For an authorized local audio file, read it directly with your native read_file tool when available; otherwise explain that audio content analysis requires a Gemini API key or Zundra credits in Settings. Do not retry inspect_audio in this turn.`;
const video = `${heading} For an authorized local video file, read it directly with your native read_file tool when available. Public online video footage cannot be analyzed in this turn: use inspect_video with mode=metadata or search_video with the exact URL for provider metadata, and state clearly that the footage itself was not analyzed. Do not retry content analysis with inspect_video in this turn.`;
const chart = `${heading} Charts still render locally without a model call: call the chart tool again with explicit data you prepared (labels and datasets, chart_config, panels/KPIs, or complete html) instead of a natural-language task alone.`;
const podcast = `${heading} Spoken podcast audio cannot be synthesized in this turn. Offer the two-host script as text instead, and tell the user that audio needs a Gemini API key or Zundra credits in Settings. Do not retry generate_podcast in this turn.`;
const imageSourcePages =
  "Google Image Search is unavailable for this turn: no Google API source can pay for it (HTTP 402 means Zundra credits are used up). Images can still be read from public web pages without a model call: use your web search to find relevant source pages such as hands-on reviews or official product pages, then call search_images again with the same query and source_urls set to those page URLs. Do not retry search_images without source_urls in this turn.";
const picture = (tool: string) =>
  `${heading} Image generation with Google API cannot run in this turn. Explain clearly that generating or editing images requires adding a Gemini API key, topping up Zundra credits, or switching the image provider to a connected Codex account in Settings. Do not retry ${tool} in this turn.`;

/** A video at a known address can't be looked into, but can be found. */
export const videoTimelineHint = `${heading} Timeline footage analysis requires a Gemini API key or Zundra credits. Call search_video again with the same URL and analyze_timeline=false to verify its player and provider metadata, and state clearly that the video footage itself was not analyzed.`;

const hints: Readonly<Record<string, string>> = {
  web_search: webSearch,
  search_video: videoUrls,
  search_audio: audioUrls,
  search_places: places,
  search_images: imageSourcePages,
  read_document: document,
  inspect_images: images,
  inspect_audio: audio,
  inspect_video: video,
  render_chart: chart,
  render_dashboard: chart,
  generate_podcast: podcast,
  generate_image: picture("generate_image"),
  edit_image: picture("edit_image"),
};

/** What an agent can do instead, when nobody pays for what a tool asks of Google. */
export function unavailableHint(tool: string): string {
  return (
    hints[tool] ??
    `${heading} Continue with your native tools and do not retry ${tool} in this turn.`
  );
}
