import type { RuntimeTurnInput, TurnHappening } from "../../contracts/runtime-contract.ts";
import type { EngineRuntimeOptions } from "../engine-options.ts";
import type { HookEvent } from "../home/records.ts";
import type { EngineSession } from "../session/engine-session.ts";
import type { Helpers } from "./helpers.ts";
import type { OpenQuestions } from "./open-questions.ts";
import type { ToolCalls } from "./tool-calls.ts";
import type { ToolScope } from "./tool-scope.ts";

/** A running turn, as those who decide about its tools see it. */
export interface EngineWork {
  readonly input: RuntimeTurnInput;
  readonly options: EngineRuntimeOptions;
  readonly session: EngineSession;
  readonly scope: ToolScope;
  readonly calls: ToolCalls;
  readonly helpers: Helpers;
  readonly questions: OpenQuestions;
  readonly hooks: { readonly firstStep: number | undefined };
  /** Where the engine's version tells more than its messages do. */
  readonly records: { hear(event: HookEvent, wasCompleted: boolean): void } | undefined;
  /** What is learnt now still belongs to the turn. */
  readonly isOpen: boolean;
  /** The prompt was sent, and nobody has stopped the turn: else nothing is asked or allowed any more. */
  readonly isActive: boolean;
  /** The prompt is answered, and the agent works on. */
  readonly isInBackground: boolean;
  readonly tell: (happening: TurnHappening) => void;
  /** For an agent whose question the engine doesn't bring to the user. */
  readonly addReply: (conversationId: string, text: string) => void;
}
