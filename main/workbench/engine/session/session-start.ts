import { realpath, stat } from "node:fs/promises";
import { isAbsolute } from "node:path";
import { t } from "@zundra/localization/strings";
import { isRecord } from "@zundra/protocol/values";
import { sanitizeChildNetworkEnv } from "../../../network/child-network-env.ts";
import { win32IsolatedRuntimeEnv } from "../../../platform/win32-environment.ts";
import { syncZundraExtensions, zundraSkillSources } from "../../extensions/engine-home.ts";
import type { RuntimeTurnInput } from "../../contracts/runtime-contract.ts";
import {
  type AcpNotification,
  type AcpRequest,
  ZundraAcpConnection,
} from "../acp/acp-connection.ts";
import { acpErrorCodes, ZundraAcpError } from "../acp/acp-error.ts";
import type { EngineRuntimeOptions } from "../engine-options.ts";
import type { EngineProgram } from "../host.ts";
import { ZundraAcpLifecycle } from "../home/lifecycle.ts";
import { keepDamagedAside } from "../home/damaged-files.ts";
import { loadMedia } from "../home/media-registry.ts";
import { privateHome } from "../home/private-files.ts";
import type { OnHook } from "../home/records.ts";
import { sessionSettings } from "../home/session-settings.ts";
import { hasZundraRuntimeControl } from "../versions.ts";
import { engineArguments, processEnvironment, processPath } from "./engine-environment.ts";
import { EngineSession } from "./engine-session.ts";
import type { Inference } from "./inference.ts";
import { bindSession, boundSession, isPathId } from "./session-binding.ts";
import {
  agentCapabilities,
  compactMessage,
  initializeRequest,
  sessionInstructions,
  sessionParameters,
} from "./session-request.ts";
import { type SessionServer, usableServers } from "./tool-servers.ts";

export interface SessionStart {
  input: RuntimeTurnInput;
  options: EngineRuntimeOptions;
  /** Ends the start at its next step. */
  signal: AbortSignal;
  onRequest: (request: AcpRequest) => unknown;
  onHook: OnHook;
  onClose: () => void;
  /** Hears in the user's language what the chat has to do without. */
  onProblem: (sentence: string) => void;
}

export interface StartedSession {
  session: EngineSession;
  /** The chat's earlier session is lost: this one has to be told everything. */
  isLost: boolean;
}

const accountId = /^[a-f0-9]{24}$/;

/** Starts the engine in the chat's private home, and goes on with its conversation there. */
export async function startSession(start: SessionStart): Promise<StartedSession> {
  const { input, options, signal } = start;
  const program = await options.resolve();
  signal.throwIfAborted();
  if (!program) throw new Error("Set up Zundra in Settings to continue.");
  const { sessionEngineVersion: earlier } = input;
  if (earlier !== undefined && earlier !== program.version) {
    throw new Error(
      "This Zundra conversation is bound to a different engine version. Open a new chat to use the installed version.",
    );
  }
  const roots = await rootPaths(input);
  const searchPath = processPath(program.binary);
  const { servers, broken } = await usableServers(input.mcpServers, searchPath);
  if (broken.length > 0) start.onProblem(t("local.mcp.silent", { names: broken.join(", ") }));
  const { googleAccountId } = input;
  if (googleAccountId !== undefined && !accountId.test(googleAccountId)) {
    throw new Error("Invalid Google account identity.");
  }
  const { version } = program;
  const home = await privateHome(options.home, {
    version,
    chatId: input.chatId,
    cwd: roots[0],
    googleAccountId,
  });
  signal.throwIfAborted();

  const held = new Held();
  try {
    const session = await launchSession(start, { program, searchPath, home, roots, servers, held });
    const started = await openSession(session, start, servers);
    await bindInference(session, program.binary, hasSessionWorker(input, version, servers));
    return started;
  } catch (error) {
    await held.giveBack().catch(() => undefined);
    throw error;
  }
}

/** What a start has taken so far. Given back in the order in which the engine may lose it. */
class Held {
  session: EngineSession | undefined;
  releaseAccount: (() => unknown) | undefined;
  inference: Inference | undefined;
  hooks: ZundraAcpLifecycle | undefined;

  giveBack(): Promise<void> {
    return this.session ? this.session.retire() : this.release();
  }

  readonly release = async (): Promise<void> => {
    try {
      await this.releaseAccount?.();
    } catch {
      // The account tells of it at its next use.
    }
    const ends = await Promise.allSettled([this.inference?.close(), this.hooks?.stop()]);
    const failed = ends.find(({ status }) => status === "rejected");
    if (failed?.status === "rejected") throw failed.reason as Error;
  };
}

interface SessionPlace {
  program: EngineProgram;
  searchPath: string;
  home: string;
  roots: [string, ...string[]];
  servers: readonly SessionServer[];
  held: Held;
}

const hasHttpServer = (servers: SessionPlace["servers"]) =>
  servers.some((server) => "type" in server);

/** Whether the engine works in a process beside the one that we speak to. */
const hasSessionWorker = (
  { googleAccountId }: RuntimeTurnInput,
  version: string,
  servers: SessionPlace["servers"],
) => hasHttpServer(servers) || (hasZundraRuntimeControl(version) && googleAccountId === undefined);

/** Prepares the private home, and starts the process in it. */
async function launchSession(start: SessionStart, place: SessionPlace): Promise<EngineSession> {
  const { input, options, signal } = start;
  const { program, searchPath, home, roots, servers, held } = place;
  const { binary, version } = program;
  const { googleAccountId } = input;
  if (googleAccountId !== undefined) {
    if (!options.googleAccount) throw new Error("Google account access is unavailable.");
    held.releaseAccount = await options.googleAccount.prepareSession(
      home,
      googleAccountId,
      version,
    );
    signal.throwIfAborted();
  }
  for (const path of await keepDamagedAside(home)) {
    start.onProblem(t("local.damagedFile", { path }));
  }
  const permissions = await sessionSettings(home, input, options.getCapabilities());
  const leaveOut = (name: string) => start.onProblem(t("local.turn.leftOut", { name }));
  await syncZundraExtensions(home, { skills: input.skills, onBroken: leaveOut });
  if (!input.toolsDisabled) await options.prepareCustomizations?.(home);
  const media = await loadMedia(home, roots, leaveOut);
  const skillSources = zundraSkillSources(home);
  if (googleAccountId === undefined) {
    held.inference = await options.startInference({
      getMedia: () => media.resources,
      getTitlePrompt: () => input.routingPrompt || input.prompt,
      getToolOutputContext: () => held.session?.toolOutputs,
    });
  }
  signal.throwIfAborted();
  held.hooks = new ZundraAcpLifecycle(start.onHook);
  await held.hooks.start(home);

  const network = (await options.engineEnv?.()) ?? {};
  const inference = held.inference?.env ?? {};
  let env = processEnvironment({ home, path: searchPath, inference, network });
  await sanitizeChildNetworkEnv(env);
  if (process.platform === "win32" && googleAccountId !== undefined) {
    env = win32IsolatedRuntimeEnv(home, env);
  }
  signal.throwIfAborted();
  const hear = (notification: AcpNotification) => held.session?.hear(notification);
  const connection = new ZundraAcpConnection({
    binary,
    args: engineArguments(input, hasSessionWorker(input, version, servers)),
    cwd: roots[0],
    env,
    onRequest: start.onRequest,
    onNotification: hear,
    onClose: start.onClose,
  });
  held.session = new EngineSession({
    connection,
    home,
    roots,
    version,
    permissions,
    media,
    skillSources,
    hasOwnTools: servers.some(({ name }) => name === "zundra_tools"),
    inference: held.inference,
    resolve: options.resolve,
    probe: options.probe,
    release: held.release,
  });
  const { session } = held;
  if (connection.pid === undefined) throw new Error("The Zundra agent process could not start.");

  const answer = await connection.request("initialize", initializeRequest, { signal });
  session.capabilities = agentCapabilities(answer, {
    roots: roots.length,
    httpServers: hasHttpServer(servers),
  });
  return session;
}

/** Lets this process ask for models. Only now it is the engine itself, and not what started it. */
async function bindInference(
  { inference, connection }: EngineSession,
  binary: string,
  hasWorker: boolean,
): Promise<void> {
  await inference?.bindProcess(connection.pid ?? 0, () => connection.running);
  if (hasWorker) await inference?.bindWorker(binary);
}

/** Goes on with the chat's conversation, or begins a new one where there is none to go on with. */
async function openSession(
  session: EngineSession,
  { input, options, signal }: SessionStart,
  servers: SessionPlace["servers"],
): Promise<StartedSession> {
  const { home, cwd, roots, version, capabilities, connection } = session;
  const isKeyless = options.hasMediaKey?.() === false;
  const parameters = sessionParameters({
    roots,
    servers,
    version,
    capabilities,
    instructions: sessionInstructions(input, { isKeyless, delivers: !options.helper }),
  });
  const bound = boundSession(home, cwd);
  const { sessionId } = input;
  const ask = (method: string, more?: object) =>
    connection.request(method, { ...parameters, ...more }, { signal });
  if (sessionId !== undefined && sessionId === bound) {
    try {
      const answer = await ask("session/resume", { sessionId });
      take(session, answer, sessionId);
      return { session, isLost: false };
    } catch (error) {
      const isLost = error instanceof ZundraAcpError && error.code === acpErrorCodes.notFound;
      if (!isLost) throw error;
    }
  }
  if (sessionId !== undefined && input.prompt === compactMessage) {
    // There is nothing to shorten, and the next message begins anew by itself.
    throw new Error("Send a message with Zundra before compacting its native session.");
  }
  take(session, await ask("session/new"), undefined);
  await bindSession(home, cwd, session.id);
  return { session, isLost: sessionId !== undefined };
}

function take(session: EngineSession, answer: unknown, expected: string | undefined): void {
  const { sessionId = expected, configOptions } = isRecord(answer) ? answer : {};
  if (!isPathId(sessionId) || (expected !== undefined && sessionId !== expected)) {
    throw new Error("Zundra returned an invalid or different conversation identity.");
  }
  session.open(sessionId, configOptions);
}

/** All folders that the agent may use, the working folder first. */
async function rootPaths(input: RuntimeTurnInput): Promise<[string, ...string[]]> {
  const attached = input.attachments.filter(
    ({ kind, reference }) => kind === "folder" && !reference,
  );
  const folders = [...input.extraDirs, ...attached.map(({ path }) => path)];
  const [cwd, ...others] = await Promise.all([input.cwd, ...folders].map(realFolder));
  const first = cwd ?? "";
  return [first, ...new Set(others.filter((path) => path !== first))];
}

async function realFolder(path: string): Promise<string> {
  try {
    if (!isAbsolute(path) || !(await stat(path)).isDirectory()) throw new Error("No folder.");
    return await realpath(path);
  } catch (error) {
    throw new Error("Zundra needs existing absolute workspace folders.", { cause: error });
  }
}
