import { randomBytes } from "node:crypto";
import { readdir, rm } from "node:fs/promises";
import { join } from "node:path";
import type { Interaction } from "@zundra/gateway/interactions";
import { inspectInteractionStepSignals } from "@zundra/gateway/model-routing";
import { isRecord, textOf } from "@zundra/protocol/values";
import { CancelledError, isCancellation } from "@zundra/system/limits";
import { privateRuntimeDirectory } from "@zundra/system/private-folders";
import { sha256 } from "@zundra/system/sha256";
import type { RuntimeEvent } from "../../contracts/runtime-contract.ts";
import type { EngineRuntime } from "../../engine/engine-runtime.ts";
import { turnBeside } from "../../engine/turn-beside.ts";
import { supportsZundraSubscription } from "../../engine/versions.ts";
import type { ZundraGoogleAccount } from "../../google/account/google-account.ts";
import { mediaMcpEnvironment } from "../../tools/service/bridge-environment.ts";
import { refuseRequest } from "../heard-turn.ts";
import { subscriptionEngine, type SubscriptionOptions } from "../subscription-access.ts";
import { describeFailure, describeTools, type InferenceDiagnostics } from "./diagnostics.ts";
import { EngineSteps, hexId } from "./engine-steps.ts";
import { InferenceServer } from "./inference-server.ts";
import { inputSteps, stageInput } from "./native-input.ts";
import { NativeTools, toolMode } from "./native-tools.ts";
import { News } from "./news.ts";
import type { StepStream } from "./step-stream.ts";
import { StreamedAnswer } from "./streamed-answer.ts";

type Fields = Record<string, unknown>;

export interface SubscriptionInferenceOptions extends Pick<
  SubscriptionOptions,
  "engine" | "engineEnv"
> {
  /** The private folder of whoever has the turn: "cloud-local-runtime/…/…" below the program's own. */
  root: string;
  account: SubscriptionOptions["account"] &
    Pick<ZundraGoogleAccount, "snapshot" | "deviceRuntimeHome">;
  /** The program that brings the engine to the tools. */
  bridge: { command: string; args: string[] };
}

/** For which turn models are asked. */
export interface SubscriptionInferenceBinding {
  uid: string;
  chatId: string;
  turnId: string;
  /** The only one that may be asked. */
  model: string;
  effort: string;
  googleAccountId?: string | undefined;
  /** Ends the whole turn. */
  signal: AbortSignal;
}

interface KeptAnswer {
  value: Promise<Interaction>;
  stream: StepStream;
}

const mostKept = 64;
const routes = ["/v1/interactions", "/v1beta/interactions"];
const folderName = "inference";

const namesIn = (folder: string) => readdir(folder).catch(() => []);

/** Removes what a killed program has left of them. None may be under way. */
export async function forgetInferences(home: string): Promise<void> {
  const linked = join(home, "acp", "linked");
  for (const account of await namesIn(linked)) {
    for (const owner of await namesIn(join(linked, account))) {
      await rm(join(linked, account, owner, folderName), { recursive: true, force: true });
    }
  }
}

/**
 * Lets an agent with a loop of its own think on the user's Google AI plan. That can be reached only by whole turns of
 * the engine: so one such turn goes on beside the agent's, and each request of the agent gets what the engine's model
 * has said since the last. What that model wants to call, the agent carries out. Serves one turn.
 */
export class ZundraSubscriptionInference {
  readonly diagnostics: InferenceDiagnostics = {
    stage: "created",
    requests: 0,
    toolCalls: 0,
    streamedDeltas: 0,
  };
  readonly #options: SubscriptionInferenceOptions;
  readonly #token = randomBytes(32).toString("base64url");
  readonly #tools = new NativeTools();
  readonly #steps = new EngineSteps();
  readonly #news = new News();
  readonly #server: InferenceServer;
  /** By what was asked: an agent that has lost an answer asks for it again. */
  readonly #answers = new Map<string, KeptAnswer>();
  #binding: SubscriptionInferenceBinding | undefined;
  #started: Promise<void> | undefined;
  #accountId: string | undefined;
  #engine: EngineRuntime | undefined;
  #folder: string | undefined;
  #active: string | undefined;
  #hasEnded = false;
  #failure: Error | undefined;

  constructor(options: SubscriptionInferenceOptions) {
    this.#options = options;
    this.#server = new InferenceServer({
      token: this.#token,
      tools: () => {
        this.diagnostics.catalogReads = (this.diagnostics.catalogReads ?? 0) + 1;
        return this.#tools.offered;
      },
      call: (name, args) => this.#call(name, args),
    });
  }

  bind(binding: SubscriptionInferenceBinding): void {
    if (this.#binding) throw new Error("subscription_inference_busy");
    this.#binding = binding;
  }

  /** Stands in for the network where a gateway asks the Gemini API. */
  readonly fetch = async (
    input: string | URL | Request,
    { method, body, signal }: RequestInit = {},
  ): Promise<Response> => {
    this.diagnostics.requests += 1;
    const { pathname } = new URL(input instanceof Request ? input.url : input);
    if (!routes.includes(pathname) || method !== "POST") {
      throw new Error("subscription_model_route_denied");
    }
    const request: unknown = JSON.parse(textOf(body));
    if (!isRecord(request)) throw new Error("subscription_model_binding_changed");
    const { value, stream } = this.#answerTo(request, signal ?? undefined);
    if (request.stream !== true) return Response.json(await value);
    const headers = { "content-type": "text/event-stream" };
    return new Response(stream.read(signal ?? undefined), { headers });
  };

  /** Ends the engine's turn with all that waits for it. */
  async close(): Promise<void> {
    this.#tools.close();
    this.#hasEnded = true;
    this.#news.tell();
    try {
      await this.#engine?.stop();
      // One that was just being made is there only now.
      await this.#started?.catch(() => undefined);
      await this.#engine?.stop();
    } finally {
      await this.#server.close();
      if (this.#folder) await rm(this.#folder, { recursive: true, force: true });
      this.#binding = undefined;
    }
  }

  #answerTo(request: Fields, signal: AbortSignal | undefined): KeptAnswer {
    const signature = sha256(JSON.stringify(request));
    const known = this.#answers.get(signature);
    if (known) return known;
    if (this.#active !== undefined) throw new Error("subscription_model_step_busy");
    this.#active = signature;
    const answer = new StreamedAnswer(request.model);
    this.#steps.onPiece = (source, delta) => {
      this.diagnostics.streamedDeltas += 1;
      answer.write(source, delta);
    };
    const value = this.#interact(request, signal).then(
      (interaction) => {
        answer.complete(interaction, (step) => this.#steps.sourceOf(step));
        this.#release();
        return interaction;
      },
      (error: unknown) => {
        this.diagnostics.error = describeFailure(error, this.diagnostics.stage);
        answer.stream.finish({ reason: error });
        // Nothing of the engine's steps is lost: whoever has only hung up can ask again.
        if (isCancellation(error)) this.#answers.delete(signature);
        this.#release();
        throw error;
      },
    );
    // A streamed answer tells its failure itself.
    value.catch(() => undefined);
    const kept = { value, stream: answer.stream };
    this.#answers.set(signature, kept);
    const [oldest] = this.#answers.keys();
    if (this.#answers.size > mostKept && oldest !== undefined) this.#answers.delete(oldest);
    return kept;
  }

  #release(): void {
    this.#steps.onPiece = undefined;
    this.#active = undefined;
  }

  async #interact(request: Fields, signal: AbortSignal | undefined): Promise<Interaction> {
    const binding = this.#binding;
    if (!binding || request.model !== binding.model) {
      throw new Error("subscription_model_binding_changed");
    }
    const check = () => {
      binding.signal.throwIfAborted();
      signal?.throwIfAborted();
    };
    check();
    const { account } = this.#options;
    if (this.#accountId !== undefined && account.identity() !== this.#accountId) {
      throw new CancelledError("The Google account changed.");
    }
    this.#tools.hear(request);
    this.diagnostics.functionNames = this.#tools.names;
    this.#started ??= this.#start(request, binding);
    await this.#started;
    while (this.#steps.isEmpty && !this.#hasEnded) {
      check();
      await this.#news.next(binding.signal, signal);
    }
    check();
    if (this.#failure) throw this.#failure;
    const steps = this.#steps.takeAll();
    if (toolMode(request) === "any" && !steps.some(({ type }) => type === "function_call")) {
      throw new Error("subscription_required_tool_missing");
    }
    return { id: hexId("subint"), model: binding.model, status: "completed", steps };
  }

  async #start(request: Fields, binding: SubscriptionInferenceBinding): Promise<void> {
    const { diagnostics } = this;
    const { engine, engineEnv, account, root, bridge } = this.#options;
    const { uid, chatId, turnId, model, effort, signal } = binding;
    const check = () => {
      signal.throwIfAborted();
      if (this.#hasEnded) throw new Error("inactive_subscription_inference");
    };
    diagnostics.stage = "resolve-runtime";
    check();
    const program = await engine.resolve();
    if (!program || !supportsZundraSubscription(program.version)) {
      throw new Error("subscription_runtime_required");
    }
    const accountId = account.identity();
    if (accountId === undefined || !account.snapshot().connected) {
      throw new Error("subscription_device_offline");
    }
    this.#accountId = accountId;
    if (binding.googleAccountId !== undefined && binding.googleAccountId !== accountId) {
      throw new Error("subscription_account_binding_changed");
    }

    diagnostics.stage = "prepare-account-and-tools";
    Object.assign(diagnostics, describeTools(this.#tools.all));
    const address = await this.#server.listen();

    diagnostics.stage = "stage-native-input";
    const home = account.deviceRuntimeHome(root);
    const folder = privateRuntimeDirectory(home, [folderName, sha256(turnId)]);
    this.#folder = folder;
    const cwd = privateRuntimeDirectory(folder, ["workspace"]);
    const { text, attachments } = await stageInput(request.input, cwd);
    const runtime = subscriptionEngine({
      home: privateRuntimeDirectory(folder, ["engine"]),
      program,
      account,
      probe: engine.probe,
      engineEnv,
      helper: { nativeTools: [], mcpTools: { zundra_inference: ["*"] } },
    });
    const helperId = `subinfer-${sha256([uid, chatId, turnId].join("\0")).slice(0, 40)}`;
    runtime.onEvent((event) => this.#hear(event, runtime));
    const name = "zundra_inference";
    const server = { name, ...bridge, env: mediaMcpEnvironment(address, this.#token) };

    diagnostics.stage = "start-native-step";
    const { promptText = "" } = inspectInteractionStepSignals(inputSteps(request.input));
    check();
    this.#engine = runtime;
    await runtime.send(
      turnBeside({
        chatId: helperId,
        turnId,
        cwd,
        model,
        effort,
        permission: "full",
        googleAccountId: accountId,
        prompt: promptFor(request, this.#tools.names, text),
        routingPrompt: promptText,
        attachments,
        mcpServers: { [name]: server },
      }),
    );
    diagnostics.stage = "waiting-native-step";
  }

  #hear(event: RuntimeEvent, runtime: EngineRuntime): void {
    refuseRequest(runtime, event);
    this.#steps.hear(event);
    if (event.type !== "completed") return;
    this.#steps.flush();
    this.#hasEnded = true;
    if (event.status !== "completed") {
      this.#failure = new Error(`subscription_inference_${event.status}`);
    }
    this.#news.tell();
  }

  #call(given: unknown, givenArguments: unknown): Promise<object> {
    const { name, args } = this.#tools.resolve(given, givenArguments);
    this.diagnostics.toolCalls += 1;
    const result = this.#tools.resultOf(this.#steps.addCall(name, args));
    this.#news.tell();
    return result;
  }
}

const task =
  "You are the model provider for an independent native agent loop. Invoke only the exact declared zundra_inference MCP functions when needed; the owning native agent executes them and returns the actual result. Answer directly when no tool is needed. Do not run your own filesystem, command, subagent, search, or other tools.";
const codeMode =
  "The native agent uses code mode: its project, account, memory and connector capabilities are methods on the tools object documented by functions__exec. They are not separate MCP functions. To use one, invoke the declared zundra_inference functions__exec with JavaScript in its input string, await the exact documented tools method, and emit its result with text(...). This executor belongs to the owning native agent and is permitted; do not replace it with your own CLI tools. Read its complete description for exact method names and schemas before deciding a requested capability is unavailable.";

function promptFor(request: Fields, tools: readonly string[], input: string): string {
  const { system_instruction: instruction, response_format: format } = request;
  const hasFormat = typeof format === "object" && format !== null && Object.keys(format).length > 0;
  return [
    textOf(instruction),
    task,
    tools.includes("functions__exec") && codeMode,
    hasFormat &&
      `Return the requested structured final response using this schema: ${JSON.stringify(format)}`,
    input,
  ]
    .filter(Boolean)
    .join("\n\n");
}
