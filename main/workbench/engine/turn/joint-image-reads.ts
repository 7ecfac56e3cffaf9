import { isAbsolute } from "node:path";
import { canonicalToolArguments } from "@zundra/gateway/tools/arguments";
import {
  type ImageTask,
  imageTaskPaths,
  imageTasks,
  mostImages,
} from "@zundra/gateway/tools/images";
import { ownToolName } from "@zundra/protocol/tool-names";
import { isRecord, recordsIn, textOf } from "@zundra/protocol/values";
import { withLimits } from "@zundra/system/limits";
import { blockedByZundraRules } from "../../permissions/permission-rules.ts";
import { within } from "../history/step-results.ts";
import type { HookEvent } from "../home/records.ts";
import { inspectFilePath } from "../home/private-files.ts";
import type { EngineWork } from "./engine-work.ts";
import type { HookedCall } from "./hooked-call.ts";

type Fields = Record<string, unknown>;

/** What all calls of a joint read ask for. The empty fields take the place of what the model has given. */
export interface JointRead extends Fields {
  path: null;
  paths: null;
  tasks: ImageTask[];
  /** The tools answer all calls that bear the same name out of one read. */
  read_group: string;
}

const imageTools: ReadonlySet<unknown> = new Set(["read_images", "inspect_images"]);
/** A call that uses one of them wants something of its own. */
const ownWishes = [
  "batch",
  "inputs",
  "url",
  "urls",
  "mode",
  "start_seconds",
  "end_seconds",
  "fps",
  "pages",
  "range",
];
/** The model's words stand at most so many steps before a call that it made with them. */
const nearbySteps = 8;
const patienceMs = 2000;

/**
 * Models ask for several pictures in several calls at once. Such calls become one read with all their questions, so that
 * no picture is read, or paid for, twice.
 */
export class JointImageReads {
  readonly #work: EngineWork;
  readonly #reads = new Map<string, JointRead>();

  constructor(work: EngineWork) {
    this.#work = work;
  }

  /** Nothing for a call that stays as it is. */
  async find({ callId, tool, event, signal }: HookedCall): Promise<JointRead | undefined> {
    const { session } = this.#work;
    if (!session.control.isOffered || !imageTools.has(ownToolName(tool))) return undefined;
    if (this.#reads.has(callId)) return this.#reads.get(callId);
    try {
      const steps = await withLimits({ signal, timeoutMs: patienceMs }, (limit) =>
        this.#stepsBefore(event, limit),
      );
      // Its neighbour may have been faster.
      if (!this.#reads.has(callId)) this.#join(callId, tool, steps);
    } catch {
      // Then each call reads for itself.
    }
    return this.#reads.get(callId);
  }

  async #stepsBefore({ conversationId, stepIdx }: HookEvent, signal: AbortSignal) {
    const control = await this.#work.session.control.open();
    const step = Number.isSafeInteger(stepIdx) ? (stepIdx as number) : 0;
    const params = {
      cascadeId: conversationId,
      stepOffset: Math.max(0, step - nearbySteps),
      trajectoryVerbosity: "CLIENT_TRAJECTORY_VERBOSITY_FULL",
    };
    const { steps } = await control.invoke("GetCascadeTrajectorySteps", params, { signal });
    return recordsIn(steps);
  }

  #join(callId: string, tool: string, steps: readonly Fields[]): void {
    const made = steps
      .map((step) => recordsIn(within(step, "plannerResponse").toolCalls))
      .find((calls) => calls.some(({ id }) => id === callId));
    const calls = made?.filter(({ name }) => name === tool) ?? [];
    if (calls.length < 2) return;
    const { routingPrompt, prompt } = this.#work.input;
    const tasks = imageTasks(
      { tasks: calls.flatMap((call, index) => tasksOf(call, index, routingPrompt || prompt)) },
      isAbsolute,
    );
    const paths = imageTaskPaths(tasks);
    if (paths.length > mostImages || !this.#mayRead(paths, tool)) return;
    const read = { path: null, paths: null, tasks, read_group: crypto.randomUUID() };
    for (const { id } of calls) this.#reads.set(textOf(id), read);
  }

  #mayRead(paths: readonly string[], tool: string): boolean {
    const { scope, session } = this.#work;
    const { roots, permissions } = session;
    const operation = { kind: "read", paths, tool, server: "zundra_tools", roots } as const;
    const isDenied = blockedByZundraRules(permissions.deny, operation, inspectFilePath);
    return !isDenied && !scope.isOutside(paths, "read");
  }
}

/** What a call wants to know. Fails for one that can't be joined with others. */
function tasksOf({ id, argumentsJson }: Fields, index: number, prompt: string): unknown[] {
  const given: unknown = JSON.parse(textOf(argumentsJson));
  const args = canonicalToolArguments(isRecord(given) ? given : {});
  if (ownWishes.some((name) => args[name])) throw new Error("This call stands for itself.");
  const { tasks, paths, focus, complexity, resolution } = args;
  if (Array.isArray(tasks)) return tasks as unknown[];
  if (!Array.isArray(paths)) return [];
  return [
    {
      id: `image-${index + 1}`,
      group: `call-${textOf(id)}`,
      question: textOf(focus) || prompt,
      paths: paths as unknown[],
      complexity,
      resolution,
    },
  ];
}
