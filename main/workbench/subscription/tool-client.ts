import { writeFile } from "node:fs/promises";
import { join } from "node:path";
import type { ImageAnswer, ReferenceImage } from "@zundra/gateway/generation/image-answer";
import type { ImageOptions } from "@zundra/gateway/generation/images";
import {
  type GeneratedContent,
  type Interaction,
  type InteractionRequest,
  InteractionsError,
  MediaInputError,
  type UploadInput,
} from "@zundra/gateway/interactions";
import { CONVERSATION_TITLE_INSTRUCTION } from "@zundra/protocol/conversation-title";
import { isRecord, recordsIn, textOf } from "@zundra/protocol/values";
import type {
  SubscriptionClient,
  SubscriptionGuard,
  UsageReport,
} from "../tools/service/service-options.ts";
import { answerSteps, pageTools, searchTools } from "./answer-steps.ts";
import {
  type HelperFile,
  helperModel,
  type HelperOutcome,
  type HelperTurn,
  runHelperTurn,
} from "./helper-turn.ts";
import { extractJsonText } from "./json-answer.ts";
import { LinkedSessions } from "./linked-sessions.ts";
import { type LinkedAnswer, type LinkedTurn, runLinkedTurn } from "./linked-turn.ts";
import { extensionForMime, normalizeMime } from "./media-names.ts";
import { RequestPrompt } from "./request-prompt.ts";
import { StagedFiles, tooLarge, unsupported } from "./staged-files.ts";
import { SubscriptionAccess, type SubscriptionOptions } from "./subscription-access.ts";
import { SubscriptionWork } from "./subscription-work.ts";

type Fields = Record<string, unknown>;

const refusal = (message: string) => new InteractionsError(400, message);
const needsKey = (what: string) => refusal(`${what} requires a Google API key or Zundra credits.`);
const onlyJson = "Respond ONLY with valid raw JSON (no markdown code fences, no commentary";
const levels = ["minimal", "low", "medium", "high"];

/**
 * Asks Google on the user's AI plan, in the forms in which the program asks the Gemini API. Each request is a turn of
 * the engine, so what only the API can do is refused with a sentence that says what is needed.
 */
export class ZundraSubscriptionToolClient implements SubscriptionClient {
  readonly #access: SubscriptionAccess;
  readonly #work: SubscriptionWork;
  readonly #staged = new StagedFiles();
  readonly #linked: LinkedSessions;

  constructor(options: SubscriptionOptions & { mostAtOnce?: number }) {
    this.#access = new SubscriptionAccess(options);
    this.#work = new SubscriptionWork(options.mostAtOnce);
    this.#linked = new LinkedSessions({ root: options.account.root });
  }

  async create(
    request: InteractionRequest,
    signal: AbortSignal | undefined,
    onUsage?: UsageReport,
    { expectedAccountId, requireCompleted }: SubscriptionGuard = {},
  ): Promise<Interaction> {
    signal?.throwIfAborted();
    const formats = [request.response_format ?? []].flat() as Fields[];
    const tools = toolsFor(request, formats);
    const prompt = new RequestPrompt(tooLarge);
    prompt.say(request.system_instruction);
    prompt.say(researchAdvice(tools));
    this.#describe(request.input, prompt);
    const json = formats.find(
      ({ mime_type: type, schema }) => type === "application/json" || schema,
    );
    if (json) prompt.askForJson(`${onlyJson}).`, json.schema);

    const level = request.generation_config?.thinking_level;
    const outcome = await this.#run(signal, {
      prompt: prompt.textOr("Complete the request."),
      files: prompt.files,
      model: request.model,
      effort: textOf(level),
      expectedAccountId,
      takesNearestModel: request.system_instruction === CONVERSATION_TITLE_INSTRUCTION,
      ...(tools.length > 0 && { tools: { nativeTools: tools } }),
    });
    const { model, status, usage, calls } = outcome;
    if (usage) onUsage?.(usage, model);
    const isEmpty = outcome.text === "" && calls.length === 0;
    if (status !== "completed" && (requireCompleted || isEmpty)) return { status: "failed", model };
    const text = json ? extractJsonText(outcome.text) : outcome.text;
    return { status: "completed", output_text: text, steps: answerSteps(calls, text), model };
  }

  /** Always asks the same model: the engine has none of the small ones. */
  async generateContent(
    _model: string,
    body: Fields,
    signal: AbortSignal | undefined,
    _version?: string,
    onUsage?: UsageReport,
  ): Promise<GeneratedContent> {
    signal?.throwIfAborted();
    const tools = recordsIn(body.tools);
    const asksForImages = ({ googleSearch: search, imageSearch }: Fields) =>
      imageSearch ||
      (isRecord(search) && isRecord(search.searchTypes) && search.searchTypes.imageSearch);
    if (tools.some(asksForImages)) throw needsKey("Google Image Search grounding");
    const prompt = new RequestPrompt((isInline) =>
      refusal(
        `${isInline ? "Inline attachments" : "Attachments"} exceed the 24 MB Google AI subscription request limit.`,
      ),
    );
    prompt.say(instructionOf(body.systemInstruction));
    for (const part of recordsIn(body.contents).flatMap(({ parts }) => recordsIn(parts))) {
      this.#addPart(part, prompt);
    }
    const config = isRecord(body.generationConfig) ? body.generationConfig : {};
    const isJson = config.responseMimeType === "application/json";
    if (isJson) {
      const schema = config.responseSchema ?? config.responseJsonSchema;
      prompt.askForJson(`${onlyJson}, no extra text).`, schema);
    }
    const thinking = isRecord(config.thinkingConfig) ? config.thinkingConfig : {};
    const level = textOf(thinking.thinkingLevel).toLowerCase();
    const { text, status, error, usage } = await this.#run(signal, {
      prompt: prompt.textOr("Analyze the supplied input."),
      files: prompt.files,
      effort: levels.find((known) => known === level),
      ...(tools.some(({ googleSearch }) => googleSearch) && {
        tools: { nativeTools: searchTools },
      }),
    });
    if (status !== "completed" && text === "") {
      const unexplained = "Google AI subscription helper request did not complete.";
      throw new InteractionsError(502, error ?? unexplained);
    }
    if (usage) onUsage?.(usage, helperModel);
    const answer = isJson ? extractJsonText(text) : text;
    return { candidates: [{ finishReason: "STOP", content: { parts: [{ text: answer }] } }] };
  }

  async generateImage(
    prompt: string,
    references: readonly ReferenceImage[] = [],
    options: ImageOptions = {},
    signal?: AbortSignal,
    onUsage?: UsageReport,
  ): Promise<ImageAnswer> {
    signal?.throwIfAborted();
    if (options.task === "svg_layering" || options.task === "upscale" || options.mask) {
      return {
        error:
          "Direct upsampling, layered SVG generation, and binary hard-mask editing require a Google API key or Zundra credits.",
        errorCode: "subscription-feature-unavailable",
      };
    }
    let paths: string[] = [];
    const { image, usage } = await this.#run(signal, {
      async prompt(folder) {
        paths = await placeReferences(folder, references);
        return imagePrompt(prompt, options, paths);
      },
      tools: {
        nativeTools: ["invoke_subagent", "generate_image", "send_message", "manage_subagents"],
        subagents: ["image-generator"],
        onPreToolUse: ({ tool }) => tool === "generate_image" && imageArguments(options, paths),
      },
      makesImage: true,
    });
    if (usage) onUsage?.(usage, helperModel);
    if (!image) {
      return {
        error: "Google AI subscription image generation did not produce an image.",
        errorCode: "image-unavailable",
      };
    }
    return { imageB64: image.bytes.toString("base64"), mime: image.mime, source: "gemini" };
  }

  withUploadedFiles<Result>(
    files: readonly UploadInput[],
    signal: AbortSignal | undefined,
    consume: (addresses: string[]) => Promise<Result>,
  ): Promise<Result> {
    return this.#staged.lend(files, signal, consume);
  }

  /** One answer for a chat of the cloud; the agent may search and read the web. */
  async linkedChat(
    prompt: string,
    { model, effort }: { model?: string; effort?: string },
    expectedAccountId: string,
    files: readonly HelperFile[] = [],
    signal?: AbortSignal,
  ): Promise<string> {
    const tools = { nativeTools: [...searchTools, ...pageTools] };
    const turn = { prompt, model, effort, expectedAccountId, files, tools };
    const { status, text } = await this.#run(signal, turn);
    if (status === "completed" && text) return text;
    throw new Error("The Google subscription turn did not complete.");
  }

  /** A whole turn for a chat of the cloud, told while it runs. */
  linkedStreamChat(turn: LinkedTurn, signal?: AbortSignal): Promise<LinkedAnswer> {
    return this.#work.run(signal, (limited) =>
      runLinkedTurn(this.#access, this.#linked, turn, limited),
    );
  }

  /** The cloud has deleted the chat. */
  forgetLinkedChat(uid: string, chatId: string): Promise<void> {
    return this.#linked.forget(uid, chatId);
  }

  /** Ends everything that is under way. */
  abortAll(): Promise<void> {
    return this.#work.abortAll();
  }

  /** Can be called twice; what comes later is done. */
  stop(): Promise<void> {
    return this.#work.stop();
  }

  #run(signal: AbortSignal | undefined, turn: HelperTurn): Promise<HelperOutcome> {
    return this.#work.run(signal, (limited) => runHelperTurn(this.#access, turn, limited));
  }

  #addPart({ text, inlineData, fileData }: Fields, prompt: RequestPrompt): void {
    prompt.say(text);
    if (isRecord(inlineData) && typeof inlineData.data === "string" && inlineData.mimeType) {
      const type = normalizeMime(inlineData.mimeType);
      prompt.attach(inlineData.data, "inline", () => {
        const extension = extensionForMime(type);
        if (extension) return extension;
        throw refusal(`Unsupported inline MIME type (${type}) for Google AI subscription.`);
      });
    }
    if (isRecord(fileData) && fileData.fileUri) {
      const file = this.#staged.find(fileData.fileUri);
      if (!file) throw needsKey("Remote fileData.fileUri");
      prompt.attachStaged(file);
    }
  }

  #describe(input: InteractionRequest["input"], prompt: RequestPrompt): void {
    for (const entry of typeof input === "string" ? [{ type: "text", text: input }] : input) {
      const items = entry.type === "user_input" ? recordsIn(entry.content) : [entry];
      for (const item of items) {
        if (item.type === "text") prompt.say(item.text);
        else this.#addMedia(item, prompt);
      }
    }
  }

  #addMedia({ type: kind, uri, data, mime_type: mime }: Fields, prompt: RequestPrompt): void {
    if (!["image", "audio", "video", "document"].includes(textOf(kind))) return;
    if (uri) {
      const file = this.#staged.find(uri);
      if (!file) {
        throw new MediaInputError(
          "Inspecting remote media URLs requires a Gemini API key or Zundra credits. Download a local file under 24 MB or use search_video for metadata.",
        );
      }
      prompt.attachStaged(file);
    } else if (typeof data === "string") {
      const type = normalizeMime(mime);
      prompt.attach(data, "media", () => {
        const extension = extensionForMime(type, textOf(kind));
        if (extension) return extension;
        throw unsupported(type || textOf(kind));
      });
    }
  }
}

/** The engine's tools that stand in for those of the API. */
function toolsFor(request: InteractionRequest, formats: readonly Fields[]): string[] {
  const asked = new Set(request.tools?.map(({ type }) => type));
  if (formats.some(({ type }) => type === "audio" || type === "image")) {
    throw needsKey("Direct audio or image response generation");
  }
  if (asked.has("code_execution")) throw needsKey("Code execution");
  if (asked.has("google_maps") && !asked.has("google_search")) {
    throw needsKey("Google Maps grounding");
  }
  return [
    ...(asked.has("google_search") ? searchTools : []),
    ...(asked.has("url_context") ? pageTools : []),
  ];
}

function researchAdvice(tools: readonly string[]): string | undefined {
  const [searches, reads] = [tools.includes("search_web"), tools.includes("read_url")];
  if (searches && reads) {
    return "Use search_web to find authoritative sources and read_url_content when inspecting specific pages, then summarize accurately with cited URLs.";
  }
  if (searches) {
    return "Use search_web to retrieve up-to-date results and answer accurately citing the returned URLs.";
  }
  if (reads) {
    return "Use read_url_content to inspect each requested URL directly before answering; do not guess unread page contents.";
  }
  return undefined;
}

const instructionOf = (instruction: unknown): unknown =>
  isRecord(instruction)
    ? recordsIn(instruction.parts)
        .flatMap(({ text }) => textOf(text) || [])
        .join("\n")
    : instruction;

/** Where the agent finds the pictures that it is to work from. */
function placeReferences(folder: string, references: readonly ReferenceImage[]): Promise<string[]> {
  const placed = references.map(async ({ data, mime_type: mime }, index) => {
    const extension = extensionForMime(normalizeMime(mime) || "image/png") ?? ".png";
    const path = join(folder, `ref-${index}${extension}`);
    await writeFile(path, Buffer.from(data, "base64"), { mode: 0o600 });
    return path;
  });
  return Promise.all(placed);
}

function imagePrompt(prompt: string, options: ImageOptions, paths: readonly string[]): string {
  const { aspectRatio, imageSize, background, thinkingLevel, grounding } = options;
  const wishes = Object.entries({
    AspectRatio: aspectRatio,
    ImageSize: imageSize,
    Background: background,
    ThinkingLevel: thinkingLevel,
    Grounding: grounding,
  });
  return [
    'Call invoke_subagent once with TypeName "image-generator" to generate one raster image matching this exact description. Do not invoke any other tools.',
    `Prompt: ${prompt}`,
    ...wishes.flatMap(([name, value]) => (value ? `${name}: ${value}` : [])),
    ...(paths.length > 0 ? [`Reference image files (${paths.length}): ${paths.join(", ")}`] : []),
  ].join("\n");
}

/** What the user has chosen holds, whatever the agent makes of the prompt. */
const imageArguments = ({ aspectRatio, imageSize }: ImageOptions, paths: readonly string[]) => ({
  ...(aspectRatio && { AspectRatio: aspectRatio }),
  ...(imageSize && { ImageSize: imageSize }),
  ...(paths.length > 0 && { ImagePaths: paths }),
});
