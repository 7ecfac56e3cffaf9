import { randomUUID } from "node:crypto";
import { setTimeout as sleep } from "node:timers/promises";
import {
  type Answer,
  askModel,
  BrokenStream,
  type Content,
  ModelError,
  noUsage,
  type Part,
} from "./model.ts";
import { askToOpen } from "./questions.ts";
import { privateMark } from "./record.ts";
import type { ScriptedStep } from "./setting.ts";
import type { Tree } from "./tree.ts";

type Tell = (update: Record<string, unknown>) => void;

interface Body {
  contents: Content[];
}

const interruption = "⚠️ The stream was interrupted. Please continue the task you were working on.";

/**
 * Gets the model's next answer, from the user's script or from the Gemini API, and tells each piece of
 * it. A refusal for a while is tried twice more, a broken answer once. Nothing when all was in vain:
 * that has been told then too.
 */
export async function callModel(
  tree: Tree,
  sessionId: string,
  model: string,
  body: Body,
  tell: Tell,
): Promise<Answer | undefined> {
  const script = scriptFor(tree, body.contents);
  if (script?.isFirst) for (const update of script.updates) tell(update);
  if (script?.step) return play(tree, sessionId, script.step, tell);
  // Behind an account stands no model that a test could reach.
  if (tree.settings.modelProvider === "") return play(tree, sessionId, { text: "Hello!" }, tell);
  for (let attempt = 1; ; attempt += 1) {
    try {
      return await askModel(model, body, tree.signal, speaker(tell));
    } catch (error) {
      if (tree.signal.aborted) throw error;
      if (error instanceof BrokenStream && attempt === 1) {
        speaker(tell)({ text: interruption });
      } else if (error instanceof ModelError && attempt < 3 && isPassing(error)) {
        await sleep(100 * attempt, undefined, { signal: tree.signal });
      } else {
        const known = error instanceof ModelError ? error : { code: 500, status: "unexpected EOF" };
        const text = `${known.code} ${known.status}: ${privateMark} ${String(error)}`;
        speaker(tell)({ text: `⚠️ Agent executor error: ${text}` });
        return undefined;
      }
    }
  }
}

const isPassing = ({ code }: ModelError) => code === 429 || code >= 500;

/** Each answer is one message, and its thoughts are another. */
function speaker(tell: Tell): (part: Part) => void {
  const [message, thoughts] = [randomUUID(), randomUUID()];
  return ({ text, thought, inlineData }) => {
    const sessionUpdate = thought ? "agent_thought_chunk" : "agent_message_chunk";
    const messageId = thought ? thoughts : message;
    if (text) tell({ sessionUpdate, content: { type: "text", text }, messageId });
    if (inlineData) tell({ sessionUpdate, content: { type: "image", ...inlineData }, messageId });
  };
}

interface Scripted {
  isFirst: boolean;
  updates: Record<string, unknown>[];
  /** Nothing where the real model is to answer. */
  step?: ScriptedStep;
}

/** The script for the last message of a user, and how far it has come. */
function scriptFor({ setting }: Tree, contents: Content[]): Scripted | undefined {
  const prompt = contents.findLastIndex(
    ({ role, parts }) => role === "user" && !parts.some((part) => part.functionResponse),
  );
  const text = (contents[prompt]?.parts ?? []).map((part) => part.text ?? "").join("\n");
  const script = setting.scripts.findLast((candidate) => text.includes(candidate.prompt));
  if (!script) return undefined;
  const answers = contents.slice(prompt + 1).filter(({ role }) => role === "model").length;
  const step = script.steps && (script.steps[answers] ?? { text: "Done." });
  return { isFirst: answers === 0, updates: script.updates ?? [], ...(step && { step }) };
}

async function play(
  tree: Tree,
  sessionId: string,
  { opens, pauseMs = 0, updates = [], thought, text, calls = [], usage }: ScriptedStep,
  tell: Tell,
): Promise<Answer> {
  if (pauseMs > 0) await sleep(pauseMs, undefined, { signal: tree.signal });
  if (opens) await askToOpen(tree, sessionId, opens);
  for (const update of updates) tell(update);
  const speak = speaker(tell);
  if (thought) speak({ text: thought, thought: true });
  if (text) speak({ text });
  const thoughtSignature = "skip_thought_signature_validator";
  const { input = 10, output = 5, thinking = 0, cached = 0 } = usage ?? {};
  return {
    parts: [
      ...(text ? [{ text }] : []),
      ...calls.map(({ name, args = {} }, index) => ({
        functionCall: { id: randomUUID(), name, args },
        ...(index === 0 && { thoughtSignature }),
      })),
    ],
    usage: {
      ...noUsage(),
      inputTokens: input,
      outputTokens: output,
      totalTokens: input + output + thinking,
      thoughtTokens: thinking,
      cachedReadTokens: cached,
    },
    reason: "STOP",
  };
}
