import { randomUUID } from "node:crypto";
import { existsSync, statSync } from "node:fs";
import { mkdtemp, realpath, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { basename, join } from "node:path";
import type { ChatPermission, ChatScope } from "@zundra/protocol/records/choices";
import type { TurnItem } from "@zundra/protocol/records/turn";
import { textOf } from "@zundra/protocol/values";
import type { PeerMail } from "../contracts/peer-mail.ts";
import type {
  ReadImage,
  RuntimeEvent,
  RuntimeRequest,
  RuntimeTurnInput,
} from "../contracts/runtime-contract.ts";
import type { EngineRuntime } from "../engine/engine-runtime.ts";
import { forgetHomes, privateHomePath } from "../engine/home/private-files.ts";
import { turnBeside } from "../engine/turn-beside.ts";
import { writeAccountExtensions } from "../extensions/account-extensions.ts";
import { decide } from "../permissions/decide.ts";
import { pageTools, searchTools } from "./answer-steps.ts";
import { HeardTurn } from "./heard-turn.ts";
import { type HelperFile, helperModel, placeFiles } from "./helper-turn.ts";
import type { LinkedSessions, SessionLease } from "./linked-sessions.ts";
import type { SubscriptionAccess, SubscriptionPlace } from "./subscription-access.ts";

/** A turn that a chat of the cloud has on this computer, paid by the user's Google account. */
export interface LinkedTurn {
  /** With it the next turn of the chat goes on with the same conversation. */
  sessionIdentity?: { uid: string; chatId: string } | undefined;
  /** The account that must still be connected. */
  accountId: string;
  prompt: string;
  selected: { model?: string; effort?: string };
  files?: readonly HelperFile[];
  /** The user's own folder in which the chat works here. */
  localCwd?: string | undefined;
  permission: ChatPermission;
  scope?: ChatScope | undefined;
  /** The project lies in the cloud: the agent reaches it with the tools of these servers, and has no others. */
  cloudWorkspace?: boolean;
  mcpServers?: RuntimeTurnInput["mcpServers"];
  /** Skills and rules of the user's account. */
  accountExtensions?: unknown;
  onDelta: (text: string) => void;
  onThought: (text: string) => void;
  onItem: (item: TurnItem) => void;
  /** Gets what adds a message to the running turn, and nothing at its end. */
  bindSteer?: ((steer?: (text: string) => Promise<{ accepted: true }>) => void) | undefined;
  /** Gets what hands over images that one of the program's tools has read for the agent. */
  bindReadImages?: ((take?: TakeImages) => void) | undefined;
  /** What other chats have written, asked for after each tool. */
  peerBoundary?: (() => Promise<PeerMail>) | undefined;
  /** Asks the user. */
  confirmTool?: ((request: RuntimeRequest, cwd: string) => Promise<boolean>) | undefined;
}

export type TakeImages = (
  paths: readonly string[],
  images: readonly ReadImage[],
) => Promise<boolean>;

export interface LinkedAnswer {
  text: string;
  model: string;
}

const workspaceTools = [
  "read_file",
  "list_files",
  "search_project",
  "write_file",
  "edit_file",
  "run_command",
  "manage_command",
];
export async function runLinkedTurn(
  access: SubscriptionAccess,
  sessions: LinkedSessions,
  turn: LinkedTurn,
  signal: AbortSignal,
): Promise<LinkedAnswer> {
  const place = await access.prepare(signal, turn.accountId);
  const folder = await mountedFolder(turn.localCwd);
  const { version } = place.program;
  const { accountId, sessionIdentity } = turn;
  const lease =
    sessionIdentity &&
    (await sessions.acquire({ ...sessionIdentity, accountId, version, cwd: folder }));
  const temporary: string[] = [];
  const makeFolder = async (prefix: string) => {
    const made = await realpath(await mkdtemp(join(tmpdir(), prefix)));
    temporary.push(made);
    return made;
  };
  const running = new RunningLinkedTurn(access, place, turn, signal);
  try {
    const cwd = await realpath(lease?.cwd ?? folder ?? (await makeFolder("zundra-substream-")));
    const isOthers = folder !== undefined || lease !== undefined;
    const staging = isOthers ? await makeFolder("zundra-subattach-") : cwd;
    const given = turn.accountExtensions;
    const { skills, rules } = given
      ? writeAccountExtensions(await makeFolder("zundra-subskills-"), given)
      : { skills: [], rules: "" };
    const isMounted = folder !== undefined;
    return await running.run({ cwd, staging, lease, isMounted, skills, rules });
  } finally {
    await lease?.release(running.sessionId).catch(() => undefined);
    for (const made of temporary) await rm(made, { recursive: true, force: true });
  }
}

async function mountedFolder(path: string | undefined): Promise<string | undefined> {
  const isThere = path !== undefined && existsSync(path) && statSync(path).isDirectory();
  return isThere ? realpath(path) : undefined;
}

interface LinkedFolders {
  cwd: string;
  /** Where the files that came with the message lie. */
  staging: string;
  lease: SessionLease | undefined;
  isMounted: boolean;
  skills: RuntimeTurnInput["skills"];
  rules: string;
}

class RunningLinkedTurn {
  readonly #place: SubscriptionPlace;
  readonly #turn: LinkedTurn;
  readonly #signal: AbortSignal;
  readonly #engine: EngineRuntime;
  readonly #heard = new HeardTurn();
  /** Messages on their way into the turn, which ends after them. Whoever sent one hears of its failure. */
  readonly #added: Promise<unknown>[] = [];
  readonly #ended = new Set<string>();
  #chatId = "";
  #cwd = "";
  /** Where it may work. */
  #folders: string[] = [];

  constructor(
    access: SubscriptionAccess,
    place: SubscriptionPlace,
    turn: LinkedTurn,
    signal: AbortSignal,
  ) {
    this.#place = place;
    this.#turn = turn;
    this.#signal = signal;
    const helper = turn.cloudWorkspace && {
      nativeTools: [...searchTools, ...pageTools],
      mcpTools: { zundra_workspace: workspaceTools, zundra_tools: ["*"] },
    };
    this.#engine = access.engine(place, helper || undefined);
    this.#engine.onEvent((event) => this.#hear(event));
  }

  get sessionId(): string | undefined {
    return this.#heard.sessionId;
  }

  async run({
    cwd,
    staging,
    lease,
    isMounted,
    skills,
    rules,
  }: LinkedFolders): Promise<LinkedAnswer> {
    const { home, program, accountId: googleAccountId } = this.#place;
    const { selected, permission, scope, mcpServers = {}, files = [], prompt } = this.#turn;
    const chatId = lease?.helperId ?? `substream-${randomUUID()}`;
    const turnId = randomUUID();
    this.#chatId = chatId;
    this.#cwd = cwd;
    this.#folders = [cwd, staging];
    const { bindSteer, bindReadImages } = this.#turn;
    const cancel = () => void this.#engine.cancel(chatId).catch(() => undefined);
    this.#signal.addEventListener("abort", cancel, { once: true });
    try {
      const named = files.map((file) => ({ ...file, name: bareName(file.name) }));
      const attachments = await placeFiles(staging, named);
      this.#signal.throwIfAborted();
      bindReadImages?.((paths, images) =>
        this.#engine.takeImages({ chatId, turnId }, paths, images),
      );
      const model = selected.model || helperModel;
      const sessionId = lease?.sessionId;
      await this.#engine.send(
        turnBeside({
          chatId,
          turnId,
          cwd,
          prompt: [rules, prompt].filter(Boolean).join("\n\n"),
          skills,
          model,
          effort: selected.effort || "low",
          permission,
          scope: scope ?? (isMounted ? "folder" : "scratch"),
          googleAccountId,
          attachments,
          mcpServers,
          extraDirs: staging === cwd ? [] : [staging],
          ...(sessionId !== undefined && { sessionId, sessionEngineVersion: program.version }),
        }),
      );
      bindSteer?.(async (text) => {
        this.#signal.throwIfAborted();
        const taken = this.#engine.steer(chatId, text);
        this.#added.push(taken.catch(() => undefined));
        await taken;
        return { accepted: true };
      });
      const { status, error, model: used = model } = await this.#heard.ended;
      bindSteer?.();
      await Promise.all(this.#added);
      this.#signal.throwIfAborted();
      const { text } = this.#heard;
      if (status !== "completed" && !text) throw new Error(error ?? "subscription_turn_failed");
      return { text, model: used };
    } catch (error) {
      this.#signal.throwIfAborted();
      throw error;
    } finally {
      bindSteer?.();
      bindReadImages?.();
      this.#signal.removeEventListener("abort", cancel);
      await this.#engine.stop().catch(() => undefined);
      const { version } = program;
      const ownHome = privateHomePath(home, { version, chatId, cwd, googleAccountId });
      for (const item of this.#heard.recoverResults(ownHome)) {
        this.#turn.onItem(shownItem({ ...item, status: "completed" }));
      }
      if (!lease) await forgetHomes(home, (id) => id === chatId);
    }
  }

  #hear(event: RuntimeEvent): void {
    const { onDelta, onThought, onItem } = this.#turn;
    const delta = this.#heard.hear(event);
    if (delta) onDelta(delta);
    if (event.type === "delta" && event.kind === "reasoning" && event.delta) onThought(event.delta);
    if (event.type === "request") void this.#answer(event.request);
    if (event.type !== "item" || event.in !== undefined) return;
    const { item } = event;
    if (["userMessage", "agentMessage", "reasoning"].includes(item.type ?? "")) return;
    onItem(shownItem(item));
    const isOver = item.status === "completed" || item.status === "failed";
    if (isOver && !this.#ended.has(item.id)) {
      this.#ended.add(item.id);
      this.#added.push(this.#bringMail());
    }
  }

  /** What fails waits for the next tool. */
  async #bringMail(): Promise<void> {
    const mail = await this.#turn.peerBoundary?.().catch(() => undefined);
    if (mail?.text) await this.#engine.steer(this.#chatId, mail.text).catch(mail.putBack);
  }

  async #answer(request: RuntimeRequest): Promise<void> {
    const decision = (await this.#isAllowed(request).catch(() => false)) ? "accept" : "decline";
    try {
      this.#engine.answer(this.#chatId, request.id, { decision });
    } catch {
      // The engine no longer wants to know.
    }
  }

  /** As in chats of this computer, only that the cloud's user is asked. */
  async #isAllowed(request: RuntimeRequest): Promise<boolean> {
    const { permission, scope, prompt, confirmTool } = this.#turn;
    // Nobody is there to fill in a form, or to open an address on this computer.
    if (!request.deed) return false;
    const rights = {
      permission,
      isEverywhere: scope === "computer",
      mayOnlyLook: false,
      folders: this.#folders,
      isTold: (address: string) => prompt.includes(address),
    };
    const { verdict } = decide(rights, request.deed);
    if (verdict !== "asks") return verdict === "free";
    return (await confirmTool?.(request, this.#cwd)) ?? false;
  }
}

const bareName = (name: string) => basename(name.replaceAll("\\", "/"));

/** As the cloud takes it. */
function shownItem(item: TurnItem): TurnItem {
  const id = (item.id || textOf(item.callId) || randomUUID())
    .replaceAll(/[^\w.:-]/g, "_")
    .slice(0, 128);
  return { ...item, id: id || randomUUID(), type: textOf(item.type).slice(0, 96) };
}
