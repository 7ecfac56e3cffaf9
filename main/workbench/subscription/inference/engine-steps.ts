import { randomBytes } from "node:crypto";
import type { InteractionStep } from "@zundra/gateway/interactions";
import type { RuntimeEvent } from "../../contracts/runtime-contract.ts";

export const hexId = (mark: string) => `${mark}_${randomBytes(16).toString("hex")}`;

/** Where a text comes from; a later step with the same source goes on with it. */
export const thoughtSource = "thought";

/** Hears each piece of text as it is written. */
export type OnPiece = (source: string, delta: string) => void;

/** What the engine's model has said, thought and wants to call, in steps that nobody has fetched yet. */
export class EngineSteps {
  readonly #queue: InteractionStep[] = [];
  readonly #sources = new WeakMap<InteractionStep, string>();
  /** Whole messages, by their items. */
  readonly #texts = new Map<string, string>();
  /** How much of each stands in a step. */
  readonly #told = new Map<string, string>();
  #thought = "";
  onPiece: OnPiece | undefined;

  get isEmpty(): boolean {
    return this.#queue.length === 0;
  }

  hear(event: RuntimeEvent): void {
    if (event.type === "delta") {
      if (event.kind === "reasoning") this.#think(event.delta);
      if (event.kind === "text") this.#write(event.itemId, event.delta);
    }
    if (event.type !== "item" || event.item.type !== "agentMessage") return;
    const { id, text } = event.item;
    if (typeof text !== "string") return;
    const known = this.#texts.get(id) ?? "";
    if (text.startsWith(known)) this.#write(id, text.slice(known.length));
    else this.#texts.set(id, text);
  }

  /** What was written before a call comes before it. */
  addCall(name: string, args: Record<string, unknown>): string {
    this.flush();
    const id = hexId("subcall");
    this.#queue.push({ type: "function_call", id, name, arguments: args });
    return id;
  }

  flush(): void {
    if (this.#thought) {
      const summary = [{ type: "text", text: this.#thought }];
      this.#add({ type: "thought", summary }, thoughtSource);
      this.#thought = "";
    }
    for (const [id, whole] of this.#texts) {
      const told = this.#told.get(id) ?? "";
      const text = whole.startsWith(told) ? whole.slice(told.length) : whole;
      if (text) this.#add({ type: "model_output", content: [{ type: "text", text }] }, id);
      this.#told.set(id, whole);
    }
  }

  takeAll(): InteractionStep[] {
    return this.#queue.splice(0);
  }

  sourceOf(step: InteractionStep): string | undefined {
    return this.#sources.get(step);
  }

  #add(step: InteractionStep, source: string): void {
    this.#sources.set(step, source);
    this.#queue.push(step);
  }

  #think(delta: string): void {
    this.#thought += delta;
    if (delta) this.onPiece?.(thoughtSource, delta);
  }

  #write(id: string, delta: string): void {
    if (!delta) return;
    this.#texts.set(id, (this.#texts.get(id) ?? "") + delta);
    this.onPiece?.(id, delta);
  }
}
