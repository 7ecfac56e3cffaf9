import type { GoogleBilling } from "@zundra/protocol/records/choices";
import type { ModelUsage } from "../relay/usage-stream.ts";

/** What stands between the engine and the models that it asks, for one prompt. */
export interface Inference {
  /** With these the engine finds it. */
  env: Readonly<Record<string, string>>;
  /** From now on only this process may ask. */
  bindProcess(pid: number, isRunning: () => boolean): Promise<void>;
  /** And what it has started for the session. */
  bindWorker(binary: string): Promise<void>;
  /** Models are asked for the prompt from now until the function that comes back is called. */
  beginTurn(turn: InferenceTurn): () => void;
  /** What all calls of the prompt have used; nothing when that isn't known. */
  usage(): ModelUsage | undefined;
  close(): Promise<void>;
}

export interface InferenceTurn {
  /** Who is to pay; whoever pays just now where it is absent. */
  billingSource?: GoogleBilling | undefined;
  /** As the user chose it. */
  model: string;
  effort: string;
  offeredModels: readonly string[];
  /** The model that the engine asks for in its place. */
  carrier?: string | undefined;
  executionMode: string;
  workflowKind?: string | undefined;
  routingPrompt: string;
  routingWirePrompt: string;
  /** Hears that an answer waits for the network, and that it does no more. */
  onNetwork?: ((isThere: boolean) => void) | undefined;
}
