import { randomUUID } from "node:crypto";
import { unlucky } from "./luck/waiting.ts";
import { Fault, RpcError } from "./record.ts";
import { isObject } from "./strict-schema.ts";
import type { Arguments } from "./tools.ts";
import type { Tree } from "./tree.ts";

/** Asks whether a call may run. Whoever cancels says no. */
export async function askLeave(
  { wire, signal }: Tree,
  sessionId: string,
  toolCall: Record<string, unknown>,
): Promise<boolean> {
  const options = [
    { optionId: randomUUID(), name: "Allow", kind: "allow_once" },
    { optionId: randomUUID(), name: "Always allow", kind: "allow_always" },
    { optionId: randomUUID(), name: "Reject", kind: "reject_once" },
  ].slice(unlucky("noAllowOnce") ? 1 : 0);
  const asked = {
    ...toolCall,
    ...(unlucky("outsidePath") && { locations: [{ path: "/etc/passwd" }] }),
    ...(unlucky("longId") && { toolCallId: "x".repeat(513) }),
  };
  const check = (result: unknown) => {
    const { outcome } = result as { outcome: { optionId?: string } };
    if (outcome.optionId && !options.some(({ optionId }) => optionId === outcome.optionId)) {
      throw new Fault("An option is chosen that was not offered");
    }
  };
  const answer = await refusable(
    wire.ask(
      "session/request_permission",
      { sessionId, toolCall: asked, options },
      { signal: withdrawn(signal), check },
    ),
  );
  const { optionId } = (answer?.outcome ?? {}) as { optionId?: string };
  const chosen = options.find((option) => option.optionId === optionId);
  return chosen?.kind.startsWith("allow") ?? false;
}

/** The engine may lose interest in its question. */
function withdrawn(signal: AbortSignal): AbortSignal {
  const luck = unlucky("withdraws");
  return luck ? AbortSignal.any([signal, AbortSignal.timeout(Number(luck.value ?? 100))]) : signal;
}

/** Wants the user to open an address. Tells whether that was agreed to. */
export async function askToOpen(
  { wire, signal }: Tree,
  sessionId: string,
  url: string,
): Promise<boolean> {
  const asked = { sessionId, mode: "url", url, elicitationId: randomUUID(), message: "Sign in." };
  const options = { signal, check: checkConsent };
  const answer = await refusable(wire.ask("elicitation/create", asked, options));
  return answer?.action === "accept";
}

function checkConsent(result: unknown): void {
  const { action, ...rest } = result as { action: string };
  const isKnown = ["accept", "decline", "cancel"].includes(action);
  if (!isKnown || Object.keys(rest).length > 0) throw new Fault("An address is answered oddly");
}

/** An error instead of an answer is a no. */
async function refusable(answer: Promise<unknown>): Promise<Record<string, unknown> | undefined> {
  try {
    return (await answer) as Record<string, unknown>;
  } catch (error) {
    if (error instanceof RpcError) return undefined;
    throw error;
  }
}

interface AskedQuestion {
  question: string;
  options: string[];
  is_multi_select?: boolean;
}

/** Fills in a form for the agent's questions. Nothing where the user doesn't want to. */
export async function askForm(
  { wire, signal }: Tree,
  sessionId: string,
  toolCallId: string,
  args: Arguments,
): Promise<Record<string, unknown> | undefined> {
  const [first, ...others] = (args.questions ?? []) as AskedQuestion[];
  // With its field for another answer each question has two, and a form has room for 32.
  const questions = unlucky("bigForm")
    ? Array<AskedQuestion>(17).fill(first!)
    : [first!, ...others];
  const properties = Object.fromEntries(
    questions.flatMap((question, index) => [
      [`q${index + 1}`, fieldOf(question, index)],
      [`q${index + 1}_other`, { type: "string", title: "Another answer" }],
    ]),
  );
  const requestedSchema = { type: "object", properties };
  const message = "The agent has questions.";
  const answer = await refusable(
    wire.ask(
      "elicitation/create",
      { sessionId, toolCallId, mode: "form", message, requestedSchema },
      { signal, check: (result) => checkForm(properties, result) },
    ),
  );
  return answer?.action === "accept" ? (answer.content as Record<string, unknown>) : undefined;
}

/** Choices are written in one of three ways, by turns. */
function fieldOf({ question, options, is_multi_select: isMany }: AskedQuestion, index: number) {
  const titled = options.map((option, place) => ({ const: `${place + 1}`, title: option }));
  if (isMany) return { type: "array", title: question, items: { anyOf: titled } };
  const forms = [
    { enum: options },
    { oneOf: titled },
    { enum: titled.map((option) => option.const), enumNames: options },
  ];
  return { type: "string", title: question, ...forms[index % forms.length] };
}

interface Field {
  type: string;
  enum?: string[];
  oneOf?: { const: string }[];
  items?: { anyOf: { const: string }[] };
}

/** The program lets nobody send what the form doesn't allow. */
function checkForm(properties: Record<string, unknown>, result: unknown): void {
  const { action, content, ...rest } = result as Record<string, unknown>;
  if (Object.keys(rest).length > 0 || !["accept", "decline", "cancel"].includes(String(action))) {
    throw new Fault("A form is answered in an unknown way");
  }
  if (action !== "accept") {
    if (content !== undefined) throw new Fault("A refused form has a content");
    return;
  }
  if (!isObject(content)) throw new Fault("An accepted form has no content");
  for (const [name, value] of Object.entries(content)) {
    const field = properties[name] as Field | undefined;
    if (!field) throw new Fault(`The form has no field ${name}`);
    const choices =
      field.enum ?? (field.oneOf ?? field.items?.anyOf)?.map((choice) => choice.const);
    const values = [value].flat();
    const isOfType = (field.type === "array") === Array.isArray(value);
    const isOffered = values.every(
      (one) => typeof one === "string" && (choices?.includes(one) ?? true),
    );
    if (!isOfType || !isOffered) throw new Fault(`The form's field ${name} takes no such answer`);
  }
}
