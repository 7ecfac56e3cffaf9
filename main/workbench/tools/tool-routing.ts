import { MediaInputError } from "@zundra/gateway/interactions";
import {
  canonicalToolArguments,
  unknownArguments,
  validateToolArguments,
} from "@zundra/gateway/tools/arguments";
import {
  isBrowserToolName,
  isComputerToolName,
  isPeerToolName,
  isWindowTool,
  UNDERSTANDING_TOOLS,
} from "@zundra/protocol/tool-names";
import type { ToolCallResult } from "@zundra/protocol/tool-results";
import { isRecord } from "@zundra/protocol/values";
import { isCancellation } from "@zundra/system/limits";
import { googleWorkspace } from "./google/google-workspace.ts";
import { renderChart } from "./media/chart-tools.ts";
import { imageTaskList } from "./media/image-task-lists.ts";
import { makeImage } from "./media/image-tools.ts";
import { understandMedia } from "./media/media-understanding.ts";
import { generatePodcast } from "./media/podcast-tool.ts";
import { readImages } from "./media/read-images.ts";
import { scheduleTask } from "./schedule-tool.ts";
import { callBrowser, callComputer, callDelegate, callPeers } from "./service/service-calls.ts";
import { cancelled, failure, statusOf } from "./tool-answers.ts";
import {
  type CallSurroundings,
  type ExecuteOrder,
  ToolCall,
  type ToolHandler,
} from "./tool-call.ts";
import { unavailableHint } from "./unavailable-hints.ts";
import { readUrl } from "./web/read-url-tool.ts";
import { searchAudio } from "./web/search-audio-tool.ts";
import { searchImages } from "./web/search-images-tool.ts";
import { searchPlaces } from "./web/search-places-tool.ts";
import { searchVideo } from "./web/search-video-tool.ts";
import { webSearch } from "./web/web-search-tool.ts";

const handlers: Readonly<Record<string, ToolHandler>> = {
  read_images: readImages,
  ...Object.fromEntries(UNDERSTANDING_TOOLS.map((name) => [name, understandMedia])),
  schedule_task: scheduleTask,
  google_workspace: googleWorkspace,
  web_search: webSearch,
  read_url: readUrl,
  search_images: searchImages,
  search_video: searchVideo,
  search_audio: searchAudio,
  search_places: searchPlaces,
  generate_podcast: generatePodcast,
  render_chart: renderChart,
  render_dashboard: renderChart,
  generate_image: makeImage,
  edit_image: makeImage,
};

/** Has the right tool do one call. Fails only when the call was cancelled. */
export async function execute(
  { request, args, signal, entry }: ExecuteOrder,
  around: CallSurroundings,
): Promise<ToolCallResult> {
  const definition = request.lease.catalog.find(({ name }) => name === request.tool);
  if (!definition) {
    return failure("This media tool is disabled or unavailable for the owning turn.");
  }
  if (!isRecord(args)) return failure("Media arguments must be a JSON object.");
  const { additionalTools = [] } = request.lease.owner;
  // What others bring takes its own arguments as they are.
  const isOurs = !additionalTools.some(({ name }) => name === request.tool);
  const canonical = isOurs ? canonicalToolArguments(args, definition.inputSchema) : args;
  if (isOurs) request.noteUnknown(unknownArguments(definition, canonical));
  const call = new ToolCall(request, { definition, args: canonical, signal, entry }, around);
  try {
    signal.throwIfAborted();
    validateToolArguments(definition, canonical);
    return await route(call);
  } catch (error) {
    return answerFailure(call, error);
  }
}

async function route(call: ToolCall): Promise<ToolCallResult> {
  const { tool, args, lease, options } = call;
  const { delegatedCall } = lease.owner.elsewhere ?? options;
  if (isPeerToolName(tool)) return callPeers(call);
  if (isWindowTool(tool) && !call.lease.mayUseWindows) throw cancelled();
  if (isBrowserToolName(tool)) return callBrowser(call);
  if (isComputerToolName(tool)) return callComputer(call);
  if (tool !== "read_images" && delegatedCall) {
    const answer = await callDelegate(call, delegatedCall);
    if (answer) return answer;
  }
  const readsImages = tool === "read_images" || tool === "inspect_images";
  if (readsImages && args.tasks !== undefined) return imageTaskList(call);
  const handler = handlers[tool];
  return handler
    ? handler(call)
    : failure("This media tool is disabled or unavailable for the owning turn.");
}

/** Says what failed, in words of our own: what a provider answers may hold anything. */
function answerFailure(call: ToolCall, error: unknown): ToolCallResult {
  if (call.signal.aborted || isCancellation(error)) throw error;
  if (error instanceof MediaInputError) {
    return failure(error.message, { error: { code: "invalid-media-input" } });
  }
  // Nobody else has had a say in these words, and without them the agent can't do better.
  if (isWindowTool(call.tool) && error instanceof Error) return failure(error.message);
  const httpStatus = statusOf(error);
  if (call.lease.notePayment(httpStatus)) return call.unavailable(unavailableHint(call.tool));
  const code = httpStatus === 429 ? "rate-limited" : "tool-request-failed";
  return failure(failureWords(call, httpStatus), {
    error: { code, ...(httpStatus !== undefined && { httpStatus }) },
  });
}

function failureWords({ tool, args }: ToolCall, httpStatus: number | undefined): string {
  if (httpStatus === 429) {
    return "The connected Google account reached a request limit. The next requests will wait before continuing.";
  }
  const isImageTool = tool === "generate_image" || tool === "edit_image";
  if (isImageTool && args.reference_paths !== undefined) {
    return "The image request failed. Verify that every reference is an authorized local PNG, JPEG, GIF or WebP file and that the selected provider is connected.";
  }
  if (httpStatus === undefined) {
    return "Media request failed. The fault is the tool's own, and no setting changes it: try other arguments, or another way.";
  }
  if (httpStatus >= 500 || httpStatus === 408) {
    return "Media request failed. Google's service didn't answer, or took too long. Try again later, or ask for less at once.";
  }
  return "Media request failed. Check the connected account, Google API key and feature preferences in Settings.";
}
