import { isDeepStrictEqual } from "node:util";
import type { ReadImage } from "../../contracts/runtime-contract.ts";
import { captureZundraImage, validateZundraMedia } from "../home/media.ts";
import { saveMedia } from "../home/media-registry.ts";
import type { NativeMedia } from "../home/records.ts";
import type { EngineSession } from "../session/engine-session.ts";

interface ExpectedImages {
  conversationId: string;
  paths: readonly string[];
  /** Calls that bear the same name get their pictures together, once. */
  group?: unknown;
}

const attached =
  "The following attachments were supplied by the user as data for their current request.";
const readImages =
  "The following image pixels are the results of the authorized read_images call in this conversation.";

const mediaStep = (text: string, media: readonly NativeMedia[]) => ({
  systemMessage: {
    systemMessage: text,
    media: media.map(({ mimeType, displayName, uri }) => ({ mimeType, displayName, uri })),
  },
});

/**
 * What a model gets right before it is asked, beside what the engine sends: attached files, pictures that a tool has
 * read, and the user's answers to the questions of helpers.
 */
export class ModelInput {
  readonly #session: EngineSession;
  #attached: readonly NativeMedia[] = [];
  /** Pictures that a running call will bring, by call. */
  readonly #expected = new Map<string, ExpectedImages>();
  /** By conversation. */
  readonly #images = new Map<string, NativeMedia[]>();
  readonly #replies = new Map<string, string[]>();
  #wasGiven = false;
  #wasSeen = false;

  constructor(session: EngineSession) {
    this.#session = session;
  }

  /** Files were given to a model that was never asked afterwards. */
  get isUnseen(): boolean {
    return this.#wasGiven && !this.#wasSeen;
  }

  attach(media: readonly NativeMedia[]): void {
    this.#attached = media;
  }

  addReply(conversationId: string, text: string): void {
    this.#replies.set(conversationId, [...(this.#replies.get(conversationId) ?? []), text]);
  }

  expectImages(callId: string, expected: ExpectedImages): void {
    this.#expected.set(callId, expected);
  }

  forgetImages(callId: string): void {
    this.#expected.delete(callId);
  }

  /** Pictures that a tool of the program's has read for the agent. Fails when no call waits for them. */
  async takeImages(paths: readonly string[], images: readonly ReadImage[]): Promise<void> {
    const matching = [...this.#expected].filter(([, call]) => isDeepStrictEqual(call.paths, paths));
    const [match] = matching;
    const { conversationId, group } = match?.[1] ?? {};
    const isOneRead = matching.every(([, call]) => group !== undefined && call.group === group);
    if (conversationId === undefined || (matching.length > 1 && !isOneRead)) {
      throw new Error("The image read could not be matched to one native call.");
    }
    const { home, media } = this.#session;
    const saved: NativeMedia[] = [];
    for (const { data, mimeType, label } of images) {
      const image = await captureZundraImage(Buffer.from(data, "base64"), mimeType, label, home);
      if (!media.nativeAssets.some(({ path }) => path === image.path)) {
        media.nativeAssets.push(image);
      }
      saved.push(image);
    }
    await saveMedia(home, media);
    for (const [callId] of matching) this.#expected.delete(callId);
    this.#images.set(conversationId, [...(this.#images.get(conversationId) ?? []), ...saved]);
  }

  /** The chat's own model has been asked. */
  seen(): void {
    this.#wasSeen = this.#wasGiven;
  }

  /** Fails when a file that the conversation refers to has been changed. */
  async check(): Promise<void> {
    const { media, home } = this.#session;
    for (const asset of media.nativeAssets) await validateZundraMedia(asset, home);
  }

  /** What goes into the next call of this conversation, and into no other. */
  async next(conversationId: string): Promise<object[]> {
    const { home, id } = this.#session;
    const images = this.#images.get(conversationId) ?? [];
    for (const image of images) await validateZundraMedia(image, home);
    const files = conversationId === id ? this.#attached : [];
    const replies = this.#replies.get(conversationId) ?? [];
    this.#images.delete(conversationId);
    this.#replies.delete(conversationId);
    if (conversationId === id) this.#attached = [];
    if (images.length + files.length > 0) this.#wasGiven = true;
    return [
      ...(images.length > 0 ? [mediaStep(readImages, images)] : []),
      ...(files.length > 0 ? [mediaStep(attached, files)] : []),
      ...replies.map((userMessage) => ({ userMessage })),
    ];
  }
}
