import type { HookDecision, HookEvent, HookName } from "./records.ts";

/**
 * The program that the engine runs at fixed points of its work. It passes on what happened and prints what is
 * decided. A copy of it lies in the engine's home, so it is one script and imports nothing.
 */
const { request } = process.getBuiltinModule("node:http");

type Fields = Record<string, unknown>;

const largestInput = 8 * 1024 * 1024;
/** Characters. What is put into a model's call can hold pictures. */
const largestAnswer = 1024 * 1024;
const largestInjection = 40 * 1024 * 1024;
const longestReason = 2000;
/** The engine itself waits for a second more. */
const patienceMs = 5000;

const [endpoint = "", event = ""] = process.argv.slice(2);
/** Put in where the copy is written: all users of a computer can read what a program is started with. */
const token = "HOOK_TOKEN";
/** For these the user may have to be asked, or much work has to end first. */
const mayTakeLong = event === "PreToolUse" || event === "Stop";

const fieldsOf = (value: unknown): Fields =>
  typeof value === "object" && value !== null ? (value as Fields) : {};

async function readInput(): Promise<Fields> {
  const chunks: Buffer[] = [];
  let length = 0;
  for await (const chunk of process.stdin as AsyncIterable<Buffer>) {
    length += chunk.length;
    if (length > largestInput) throw new Error("Too much is told.");
    chunks.push(chunk);
  }
  return fieldsOf(JSON.parse(Buffer.concat(chunks).toString()));
}

/** The engine tells more than this, and none of it is anybody's business. */
function messageOf(input: Fields): HookEvent {
  const { id, name, args } = fieldsOf(input.toolCall);
  const { conversationId, stepIdx } = input;
  const madeId = Number.isSafeInteger(stepIdx)
    ? `hook-${String(conversationId)}-${String(stepIdx)}`
    : undefined;
  return {
    event: event as HookName,
    conversationId: conversationId as string,
    stepIdx,
    callId: (id ?? madeId) as string,
    tool: name,
    fullyIdle: input.fullyIdle,
    executionNum: input.executionNum,
    terminationReason: input.terminationReason,
    failed: Boolean(input.error),
    transcriptPath: input.transcriptPath,
    initialNumSteps: input.initialNumSteps,
    result: name === "finish" ? fieldsOf(args).result : undefined,
    arguments: args,
    model: input.modelName,
    workspacePaths: input.workspacePaths,
  };
}

function ask(message: HookEvent): Promise<HookDecision> {
  const { protocol, hostname } = new URL(endpoint);
  if (protocol !== "http:" || hostname !== "127.0.0.1" || !/^[\da-f]{64}$/.test(token)) {
    throw new Error("There is nobody to ask.");
  }
  const headers = { authorization: `Bearer ${token}`, "content-type": "application/json" };
  const largest = event === "PreInvocation" ? largestInjection : largestAnswer;
  return new Promise((resolve, reject) => {
    const question = request(endpoint, { method: "POST", headers, agent: false }, (response) => {
      let text = "";
      response.setEncoding("utf8");
      response.on("data", (part: string) => {
        text += part;
        if (text.length > largest) response.destroy(new Error("The answer is too long."));
      });
      response.on("error", reject);
      response.on("end", () => {
        try {
          if (response.statusCode !== 200) throw new Error("The question was refused.");
          resolve(fieldsOf(JSON.parse(text)));
        } catch (error) {
          reject(error);
        }
      });
    });
    question.on("error", reject);
    if (!mayTakeLong) {
      question.setTimeout(patienceMs, () => question.destroy(new Error("Nobody answers.")));
    }
    question.end(JSON.stringify(message));
  });
}

function outputOf(decided: HookDecision): HookDecision {
  if (event === "PreInvocation") {
    const { injectSteps, terminationBehavior } = decided;
    return {
      ...(Array.isArray(injectSteps) && { injectSteps }),
      ...(terminationBehavior === "terminate" && { terminationBehavior }),
    };
  }
  if (event !== "PreToolUse") return {};
  const { decision = "allow", overwrite, permissionOverrides, reason } = decided;
  const isRecord = typeof overwrite === "object" && overwrite !== null && !Array.isArray(overwrite);
  return {
    decision: ["deny", "auto_approve"].includes(decision) ? decision : "allow",
    ...(isRecord && { overwrite }),
    ...(Array.isArray(permissionOverrides) && {
      permissionOverrides: permissionOverrides.filter((rule) => typeof rule === "string"),
    }),
    ...(typeof reason === "string" && { reason: reason.slice(0, longestReason) }),
  };
}

/** Where nobody can decide, nothing is allowed. */
function refusal(): HookDecision {
  if (event === "PreToolUse") return { decision: "deny" };
  return event === "PreInvocation" ? { terminationBehavior: "terminate" } : {};
}

void readInput()
  .then((input) => ask(messageOf(input)))
  .then(outputOf)
  .catch(() => {
    process.exitCode = 1;
    return refusal();
  })
  .then((output) => process.stdout.write(JSON.stringify(output)));
