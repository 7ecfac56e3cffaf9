import {
  formatInteractiveChartToolMessage,
  runGeminiInteractiveChart,
} from "@zundra/gateway/generation/charts";
import type { ImageAnswer, ReferenceImage } from "@zundra/gateway/generation/image-answer";
import {
  type ImageOptions,
  runGeminiImageGeneration,
  runGoogleCodeExecution,
} from "@zundra/gateway/generation/images";
import { runGeminiPodcastGeneration } from "@zundra/gateway/generation/podcast";
import { InteractionsClient } from "@zundra/gateway/interactions";
import { understandMedia } from "@zundra/gateway/media-understanding";
import { runGeminiAudioSearch } from "@zundra/gateway/research/audio-search";
import { enrichSearchSources } from "@zundra/gateway/research/enrich-sources";
import { runGeminiImageSearch } from "@zundra/gateway/research/image-search";
import { runGeminiPlacesSearch } from "@zundra/gateway/research/places-search";
import { createResearch, type Research } from "@zundra/gateway/research/research";
import { runGeminiUrlReader } from "@zundra/gateway/research/url-reader";
import { runGeminiVideoSearch } from "@zundra/gateway/research/video-search";
import { runGeminiWebSearch } from "@zundra/gateway/research/web-search";

type Bound<Run> = Run extends (research: never, ...rest: infer Rest) => infer Answer
  ? (...rest: Rest) => Answer
  : never;

const bind = <Run extends (research: Research, ...rest: never[]) => unknown>(
  research: Research,
  run: Run,
) => ((...rest: never[]) => run(research, ...rest)) as Bound<Run>;

/** A picture that somebody else's account makes. */
export type GenerateImage = (
  prompt: string,
  references: readonly ReferenceImage[],
  options: ImageOptions | undefined,
  signal: AbortSignal,
  onUsage: (usage: unknown, model: string) => void,
) => Promise<ImageAnswer>;

/** Everything by which the tools reach Google and the web, so that tests can put others in their place. */
export function gatewayFunctions(research: Research = createResearch()) {
  return {
    InteractionsClient,
    runGeminiWebSearch: bind(research, runGeminiWebSearch),
    enrichSearchSources: bind(research, enrichSearchSources),
    runGeminiUrlReader: bind(research, runGeminiUrlReader),
    runGeminiImageSearch: bind(research, runGeminiImageSearch),
    runGeminiVideoSearch: bind(research, runGeminiVideoSearch),
    runGeminiAudioSearch: bind(research, runGeminiAudioSearch),
    runGeminiPlacesSearch: bind(research, runGeminiPlacesSearch),
    understandMedia: bind(research, understandMedia),
    runGeminiPodcastGeneration,
    runGeminiInteractiveChart: runGeminiInteractiveChart as
      typeof runGeminiInteractiveChart | undefined,
    formatInteractiveChartToolMessage,
    runGoogleCodeExecution,
    runGeminiImageGeneration,
  };
}

export type GatewayFunctions = ReturnType<typeof gatewayFunctions>;
