import {
  inspectGenerateContentStepSignals,
  resolveZundraAutoRoute,
} from "@zundra/gateway/model-routing";
import { defaultModelId, GEMINI_AUXILIARY_MODEL, isAutomaticModel } from "@zundra/protocol/models";
import type { GoogleBilling } from "@zundra/protocol/records/choices";
import type { InferenceTurn } from "../session/inference.ts";
import { MemoryBudget } from "./memory-budget.ts";
import { outlineOf } from "./request-outline.ts";
import { principalOf, readUpstream, type Upstream } from "./upstream.ts";
import { type ModelUsage, sumOfUsage } from "./usage-stream.ts";

export interface RelayKeys {
  getKey: () => string | null;
  /** Gives a key that takes the place of one that was refused. */
  refreshKey?: (() => Promise<unknown> | undefined) | undefined;
  getGeminiBaseUrl?: (() => string | undefined) | undefined;
  /** Who pays for what is asked with that key. */
  getApiBillingSource?: (() => GoogleBilling) | undefined;
}

const modelName = /^gemini-[a-z\d.-]{1,93}$/;
const automaticModels = [defaultModelId, "gemini-4-neon", "gemini-4-carbon", "gemini-3.8-flash"];
/** In bytes: all requests of a turn together, with what is added to them. */
const largestMemory = 96 * 1024 * 1024;

/** An older name of a model. */
const currentName = (model: string) =>
  model === "gemini-3.1-pro" ? "gemini-3.1-pro-preview" : model;

/** Which models may be asked for one prompt, where, and with whose key. The choice holds until its end. */
export class RelayTurn {
  readonly upstream: Upstream;
  readonly onNetwork: InferenceTurn["onNetwork"];
  readonly memory = new MemoryBudget(largestMemory);
  /** Requests that are being answered. */
  active = 0;
  /** The key that counts now. */
  key: string;
  readonly #keys: RelayKeys;
  readonly #turn: InferenceTurn;
  readonly #model: string;
  readonly #carrier: string | undefined;
  readonly #models: ReadonlySet<string>;
  readonly #end = new AbortController();
  /** What automatic routing has chosen for the whole turn. */
  #chosen: string | undefined;
  #calls = 0;
  readonly #reported: ModelUsage[] = [];
  #renewal: Promise<unknown> | undefined;

  constructor(turn: InferenceTurn, keys: RelayKeys) {
    const { billingSource: payer } = turn;
    // The user may have chosen another, or the credits may be spent, since the message was sent.
    if (payer !== undefined && (keys.getApiBillingSource?.() ?? payer) !== payer) {
      throw new Error("What pays for Zundra has changed meanwhile. Send the message again.");
    }
    const key = keys.getKey()?.trim();
    if (!key) throw new Error("Connect a Google API key or sign in to use Zundra.");
    const model = isAutomaticModel(turn.model) ? defaultModelId : currentName(turn.model);
    if (!modelName.test(model)) {
      throw new Error("Zundra did not recognize the selected inference model.");
    }
    const { carrier } = turn;
    this.key = key;
    this.#keys = keys;
    this.#turn = turn;
    this.onNetwork = turn.onNetwork;
    this.#model = model;
    this.#carrier = carrier !== model && carrier && modelName.test(carrier) ? carrier : undefined;
    this.upstream = readUpstream(keys.getGeminiBaseUrl?.());
    this.#models = new Set([
      model,
      ...(this.#carrier ? [this.#carrier] : []),
      ...(isAutomaticModel(turn.model) ? automaticModels : []),
      ...turn.offeredModels.map(currentName).filter((name) => modelName.test(name)),
      GEMINI_AUXILIARY_MODEL,
    ]);
  }

  /** Fires when nobody waits for the turn's answers any more. */
  get signal(): AbortSignal {
    return this.#end.signal;
  }

  end(): void {
    this.#end.abort();
  }

  allows(model: string): boolean {
    return this.#models.has(model);
  }

  /** The model that is meant where the engine names this one. */
  meant(model: string): string {
    return model === this.#carrier ? this.#model : model;
  }

  /** Chooses the model and the thinking level of a step, as far as the user leaves them open. */
  route(named: string, body: Buffer): { model: string; level?: string | undefined } {
    const model = this.meant(named);
    const { effort, routingPrompt, routingWirePrompt, executionMode, workflowKind } = this.#turn;
    const choosesModel = isAutomaticModel(this.#turn.model);
    const isAgent = named === this.#model || named === this.#carrier;
    if (!isAgent || (!choosesModel && effort.toLowerCase() !== "auto")) return { model };

    const facts = inspectGenerateContentStepSignals(outlineOf(body).request);
    const wire = facts.promptText;
    const isUsers = Boolean(
      routingPrompt && routingWirePrompt && wire?.includes(routingWirePrompt),
    );
    const route = resolveZundraAutoRoute({
      ...facts,
      requestedModel: choosesModel ? (this.#chosen ?? "auto") : model,
      requestedEffort: "auto",
      promptText: isUsers ? routingPrompt : wire,
      executionMode,
      workflowKind,
    });
    if (choosesModel && wire) this.#chosen ??= route?.geminiModel;
    const level = this.#calls === 0 && !wire ? "high" : route?.thinkingLevel;
    return { model: choosesModel ? (this.#chosen ?? model) : model, level };
  }

  /** A model is about to be asked. */
  countCall(): void {
    this.#calls += 1;
  }

  report(usage: ModelUsage): void {
    this.#reported.push(usage);
  }

  /** Nothing when a call has failed, or didn't tell what it used: a part of the sum would look like all of it. */
  usage(): ModelUsage | undefined {
    return this.#reported.length === this.#calls ? sumOfUsage(this.#reported) : undefined;
  }

  /** The key to try again with; nothing when there is none, or it is somebody else's. */
  async renewKey(refused: string): Promise<string | undefined> {
    if (this.upstream.isPublic || !this.#isStillThere()) return undefined;
    if (this.key !== refused) return this.key;
    this.#renewal ??= Promise.resolve(this.#keys.refreshKey?.())
      .catch(() => undefined)
      .finally(() => (this.#renewal = undefined));
    const renewed = await this.#renewal;
    const key = typeof renewed === "string" ? renewed.trim() : "";
    const isUsable =
      key !== "" &&
      key !== refused &&
      !this.signal.aborted &&
      this.#isStillThere() &&
      principalOf(key) === principalOf(refused);
    if (!isUsable) return undefined;
    this.key = key;
    return key;
  }

  /** The user may have chosen another service meanwhile, which must not get this one's key. */
  #isStillThere(): boolean {
    try {
      return readUpstream(this.#keys.getGeminiBaseUrl?.()).base === this.upstream.base;
    } catch {
      return false;
    }
  }
}
