import {
  currentImageModels,
  type ImageModel,
  normalizeImageModels,
} from "@zundra/protocol/image-models";
import { type ChatModel, modelCatalog } from "@zundra/protocol/models";
import { isRecord, textOf } from "@zundra/protocol/values";
import { GeminiClient } from "./gemini/client.ts";

/** Which models there are. */
export interface GeminiModelList {
  chatModels: readonly ChatModel[];
  imageModels: readonly ImageModel[];
  /** "live" as the service told it; "catalog" where it couldn't be asked; "built-in" before that. */
  source: "live" | "catalog" | "built-in";
}

export interface GeminiModelAccess {
  /** Who pays now; nobody when there is no way to ask. */
  readKey: () => string | null;
  refreshKey?: (() => Promise<string | null>) | undefined;
  baseUrl?: (() => string | undefined) | undefined;
  fetchImpl?: typeof fetch | undefined;
}

const timeoutMs = 10_000;
const builtIn = { chatModels: modelCatalog, imageModels: currentImageModels };

/** The models that the user's account has, as the Gemini API told them the last time. */
export class GeminiModels {
  readonly #access: GeminiModelAccess;
  #known: GeminiModelList = { ...builtIn, source: "built-in" };
  /** With whose key. Another account can have other models. */
  #askedWith: string | null = null;

  constructor(access: GeminiModelAccess) {
    this.#access = access;
  }

  /** Asks only when it is `forced` to. Never fails: our own list stands in for what can't be had. */
  async fetchGeminiModels({ forced = false } = {}): Promise<GeminiModelList> {
    const key = this.#access.readKey();
    if (forced) {
      this.#known = (key && (await this.#ask(key))) || { ...builtIn, source: "catalog" };
      this.#askedWith = key;
    }
    return key === this.#askedWith ? this.#known : { ...builtIn, source: "built-in" };
  }

  async #ask(key: string): Promise<GeminiModelList | undefined> {
    const { refreshKey, baseUrl, fetchImpl } = this.#access;
    const client = new GeminiClient({
      apiKey: () => key,
      refreshKey,
      baseUrl,
      fetchImpl,
      patienceMs: 0,
    });
    try {
      const response = await client.ask("models?pageSize=1000", {
        method: "GET",
        signal: AbortSignal.timeout(timeoutMs),
      });
      const answer: unknown = await response.json();
      return isRecord(answer) ? listed(answer.models) : undefined;
    } catch {
      return undefined;
    }
  }
}

/** Nothing when none of the models is known to us. */
function listed(models: unknown): GeminiModelList | undefined {
  const told = Array.isArray(models) ? models.filter(isRecord) : [];
  const named = new Map(told.map((model) => [textOf(model.name).replace(/^models\//, ""), model]));
  const chatModels = modelCatalog.flatMap((model) => {
    const live = named.get(model.geminiModel);
    return live ? [{ ...model, ...limitsOf(live) }] : [];
  });
  if (chatModels.length === 0) return undefined;
  const pictures = [...named].filter(([id]) => /image|banana/i.test(id));
  const imageModels = normalizeImageModels(pictures.map(([id, model]) => ({ ...model, id })));
  return {
    chatModels,
    imageModels: imageModels.length > 0 ? imageModels : currentImageModels,
    source: "live",
  };
}

const isLimit = (value: unknown): value is number =>
  Number.isSafeInteger(value) && (value as number) > 0;

const limitsOf = ({ inputTokenLimit, outputTokenLimit }: Record<string, unknown>) => ({
  ...(isLimit(inputTokenLimit) && { contextWindow: inputTokenLimit }),
  ...(isLimit(outputTokenLimit) && { maxOutput: outputTokenLimit }),
});
