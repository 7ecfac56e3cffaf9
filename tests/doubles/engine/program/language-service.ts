import { randomUUID } from "node:crypto";
import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import { listenOnLoopback } from "@zundra/system/loopback-server";
import { readBody } from "@zundra/system/request-body";
import type { Entry, Journal, JournalStep } from "./journal.ts";
import { unlucky } from "./luck/waiting.ts";
import { Fault, note, noteFault, privateMark } from "./record.ts";
import { isObject } from "./strict-schema.ts";

type Fields = Record<string, unknown>;

const place = "/exa.language_server_pb.LanguageServerService/";
const bounds = JSON.stringify({ startIndex: 0, endIndexExclusive: 0 });
const verbosities = ["FULL", "PROD_UI"].map((word) => `CLIENT_TRAJECTORY_VERBOSITY_${word}`);

const toldStep = ({ state, ...step }: JournalStep = { state: "DONE" }) => ({
  status: `CORTEX_STEP_STATUS_${state}`,
  ...step,
});

/** Answers whoever asks on this computer: the engine trusts them all. */
export async function startLanguageService(journal: Journal, rootId: () => string): Promise<void> {
  const others = unlucky("ninthPort") ? 8 : unlucky("foreignPort") ? 1 : 0;
  for (let index = 0; index < others; index += 1) {
    await listen((_request, response) =>
      answerJson(response, { trajectory: { cascadeId: randomUUID() } }),
    );
  }
  await listen((request, response) => serve(request, response));

  async function serve(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const method = (request.url ?? "").slice(place.length);
    const body = await readBody(request, 2 ** 26);
    if (unlucky("serviceSilent", method)) return;
    if (unlucky("serviceFails", method)) {
      response.writeHead(500).end(privateMark);
      return;
    }
    if (unlucky("longReply", method)) {
      answerJson(response, { padding: "x".repeat(2 ** 21) });
      return;
    }
    try {
      if (request.headers["connect-protocol-version"] !== "1") throw new Fault("No version");
      if (method === "StreamAgentStateUpdates") streamUpdates(request, response, body);
      else answerOnce(request, response, method, body);
    } catch (error) {
      if (error instanceof Fault) noteFault(error);
      else note("broken", { text: String(error) });
      response.writeHead(400).end(privateMark);
    }
  }

  function answerOnce(
    { headers }: IncomingMessage,
    response: ServerResponse,
    method: string,
    body: Buffer,
  ): void {
    if (headers["content-type"] !== "application/json") throw new Fault(`${method} isn't JSON`);
    const params = JSON.parse(body.toString()) as Fields;
    note("service", { method, params });
    const answer = answers[method];
    if (!answer) throw new Fault(`The program asks for ${method}`);
    const reply = answer(params);
    if (reply) answerJson(response, reply);
    else response.writeHead(404).end();
  }

  const entryOf = ({ cascadeId }: Fields): Entry => {
    const entry = journal.entries.get(String(cascadeId));
    if (!entry) throw new Fault(`There is no conversation ${String(cascadeId)}`);
    return entry;
  };

  const answers: Record<string, (params: Fields) => Fields | undefined> = {
    GetCascadeTrajectory: ({ cascadeId }) =>
      journal.entries.has(String(cascadeId)) ? { trajectory: { cascadeId } } : undefined,
    GetAllCascadeTrajectories: () => ({
      trajectorySummaries: Object.fromEntries(
        [...journal.entries.values()].map((entry) => [entry.id, summaryOf(entry)]),
      ),
    }),
    GetCascadeTrajectorySteps: ({ stepOffset, trajectoryVerbosity, ...params }) => {
      if (!verbosities.includes(String(trajectoryVerbosity))) throw new Fault("No such verbosity");
      // A hole is a step of an earlier process.
      const steps = Array.from(entryOf(params).steps, toldStep);
      return { steps: steps.slice(Number(stepOffset)) };
    },
    SendUserCascadeMessage: ({ items, deliveryStrategy, continueAfterInjection, ...params }) => {
      const [{ text }] = items as [{ text: string }];
      const isWell = continueAfterInjection === true && typeof text === "string";
      if (!isWell || deliveryStrategy !== "MESSAGE_DELIVERY_STRATEGY_WHEN_IDLE") {
        throw new Fault("A helper's message isn't sent as it should be");
      }
      const { conversation } = entryOf(params);
      conversation.message(text);
      return {};
    },
    CancelCascadeInvocation: ({ killBackgroundTasks, notifyParent, ...params }) => {
      if (!killBackgroundTasks || !notifyParent) throw new Fault("A helper is stopped by half");
      entryOf(params).conversation.stop();
      return {};
    },
    CancelCascadeSteps: ({ cascadeId, stepIndices }) => {
      if (unlucky("stuckTask")) return {};
      for (const { conversationId, task, stop } of journal.tasks.values()) {
        const isMeant = (stepIndices as number[]).includes(task.stepIndex);
        if (conversationId === cascadeId && isMeant) stop();
      }
      return {};
    },
    ListBackgroundTasks: () => ({
      tasks: [...journal.tasks.values()].map(({ conversationId, task }) => ({
        conversationId,
        task,
      })),
    }),
  };

  function summaryOf({ id, parent, spec, isRunning, wasStopped }: Entry): Fields {
    const isIdle = journal.isIdle(id);
    const root = unlucky("foreignRoot") ? randomUUID() : rootId();
    return {
      status: `CASCADE_RUN_STATUS_${isRunning ? "RUNNING" : "IDLE"}`,
      // One version keeps silent about what isn't so.
      ...((!isIdle || !journal.isSilent) && { notFullyIdle: !isIdle }),
      ...(wasStopped && { interrupted: true }),
      trajectoryMetadata: {
        rootConversationId: root,
        ...(parent && { parentConversationId: parent }),
        ...(spec && { subagentSpec: spec }),
      },
    };
  }

  function streamUpdates(request: IncomingMessage, response: ServerResponse, body: Buffer): void {
    const { headers } = request;
    const params = JSON.parse(body.subarray(5).toString()) as Fields;
    const { conversationId, subscriberId, initialStepsPageBounds } = params;
    const isWell =
      headers["content-type"] === "application/connect+json" &&
      headers["connect-accept-encoding"] === "identity" &&
      body[0] === 0 &&
      body.readUInt32BE(1) === body.length - 5 &&
      typeof subscriberId === "string" &&
      JSON.stringify(initialStepsPageBounds) === bounds;
    if (!isWell) throw new Fault("The agents' state isn't asked for as it should be");
    note("service", { method: "StreamAgentStateUpdates", params });
    response.writeHead(200, { "content-type": "application/connect+json" });
    const write = (flags: number, message: Fields) => {
      const json = Buffer.from(JSON.stringify(message));
      const head = Buffer.alloc(5);
      head[0] = flags;
      head.writeUInt32BE(json.length, 1);
      response.write(Buffer.concat([head, json]));
    };
    const tell = () => write(0, { update: updateOf(String(conversationId)) });
    if (unlucky("badEnvelope")) write(1, {});
    tell();
    journal.changes.on("change", tell);
    response.on("close", () => journal.changes.off("change", tell));
    if (unlucky("noEnd")) response.end();
  }

  function updateOf(conversationId: string): Fields {
    const messages = [...journal.entries.values()].flatMap((entry) => entry.messages);
    const tasks = [...journal.tasks.values()].filter(
      (task) => task.conversationId === conversationId,
    );
    const steps = journal.entries.get(conversationId)?.steps;
    return {
      conversationId,
      fullyIdle: journal.isIdle(conversationId),
      pendingAgentMessagesUpdate: {
        pendingAgentMessages: messages,
        indices: messages.map((_, index) => index),
        totalLength: messages.length,
      },
      backgroundTasksUpdate: {
        backgroundTasks: tasks.map(({ task }) => ({
          taskSnapshot: task,
          step: toldStep(steps?.[task.stepIndex]),
        })),
      },
    };
  }
}

async function listen(
  answer: (request: IncomingMessage, response: ServerResponse) => void | Promise<void>,
): Promise<void> {
  const server = createServer((request, response) => void answer(request, response));
  // It ends with the process.
  server.unref();
  await listenOnLoopback(server);
}

function answerJson(response: ServerResponse, value: unknown): void {
  if (!isObject(value)) throw new Fault("An answer is no record");
  response.writeHead(200, { "content-type": "application/json" }).end(JSON.stringify(value));
}
