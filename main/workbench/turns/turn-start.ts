import { existsSync } from "node:fs";
import { join } from "node:path";
import { resolveNativeAutoEffort, resolveZundraAutoRoute } from "@zundra/gateway/model-routing";
import { isZundraAgent } from "@zundra/protocol/engine-identity";
import { errorMarker } from "@zundra/protocol/error-markers";
import { type ChatModel, isAutomaticModel, resolveGeminiModel } from "@zundra/protocol/models";
import type { ChatRecord } from "@zundra/protocol/records/chat";
import type { Effort } from "@zundra/protocol/schemas";
import { UserError } from "@zundra/protocol/user-error";
import { isCancellation } from "@zundra/system/limits";
import { privateRuntimeDirectory } from "@zundra/system/private-folders";
import { SignInRequiredError } from "../accounts/sign-in-required.ts";
import { removeOtherBackRecords } from "../chats/disk/back-records.ts";
import { refusedWrite } from "../chats/disk/refused-write.ts";
import { handoffContext } from "../chats/handoff-context.ts";
import { type AgentChoice, isNativeAgent } from "../contracts/chat-routing.ts";
import type { AgentRuntime, RuntimeTurnInput } from "../contracts/runtime-contract.ts";
import { fieldsOf, restoreFields } from "./chat-fields.ts";
import { LiveTurn } from "./live-turn.ts";
import { checkContent, type TurnMessage } from "./message.ts";
import { emptyTurn, kindOf, newTurn, type TurnKind, wordsOf } from "./new-turn.ts";
import type { TurnSurroundings } from "./turn-surroundings.ts";
import { wayBackAfter } from "./way-back.ts";

const notRecorded =
  "Zundra couldn't record the state of this chat's folder, without which nothing could be undone.";

/** Its other refusals are about files of the user. */
const isFull = (error: unknown) => (error as NodeJS.ErrnoException).code === "ENOSPC";

/** A turn that was saved, and what its agent is to get. */
export interface AcceptedTurn {
  live: LiveTurn;
  kind: TurnKind;
  message: TurnMessage;
  prompt: string;
  /** For what other chats wrote, should the agent never read it. */
  putMailBack: () => void;
  /** Which key the turn began with. */
  generation: number;
}

/** Work of the agent on the chat itself, begun without a message. */
export type OwnWork = "compact" | "review";

/** Makes turns out of messages and brings them to their agents. */
export class TurnStart {
  readonly #around: TurnSurroundings;

  constructor(surroundings: TurnSurroundings) {
    this.#around = surroundings;
  }

  /** Fails with a sentence when the chat can't take the message. Looks at nothing that the chat is busy with. */
  check(chat: ChatRecord, message: TurnMessage): void {
    const { account, gate, paying, files, selections } = this.#around;
    if (chat.remoteWorkspace) {
      throw new Error("This saved cloud conversation is read-only. Start a new chat to continue.");
    }
    if (account.authorize?.() === false) throw new SignInRequiredError();
    const hasFolder = chat.scope !== "folder" || !chat.cwd || existsSync(chat.cwd);
    if (!hasFolder) throw new Error(errorMarker("git-folder"));
    const choice = { ...chat, ...selections.get(chat) };
    checkModel(choice, message.model);
    if (!isNativeAgent(choice)) {
      gate.assertInferenceAvailable();
      const needsKey = this.#billing(chat, choice) !== "google-subscription";
      if (needsKey && !paying.getKey()) throw new UserError("local.send.connect");
    }
    checkContent(message);
    for (const attachment of message.attachments ?? []) {
      files?.assertInputAttachment(chat, attachment);
    }
  }

  /** Saves a turn for the message and tells it. Nothing is left of it when that fails. */
  accept(chat: ChatRecord, message: TurnMessage): AcceptedTurn {
    const { takeMail, titles, agents, gate, selections } = this.#around;
    selections.apply(chat);
    this.check(chat, message);
    const mail = takeMail(chat);
    const before = fieldsOf(chat);
    try {
      const { selection, schedule } = message;
      if (selection && schedule) selections.lend(chat, selection, schedule.runId);
      const kind = kindOf(chat, message);
      const { hasCommands } = agents.runtimeFor(chat);
      const words = wordsOf(chat, message, kind, { mail: mail.text, hasCommands });
      const turn = newTurn(chat, message, kind, words, this.#billing(chat));
      const runtime = agents.runtimeFor({ agent: turn.agent, model: turn.model });
      const wantsName = titles.begin(chat, words.shown, message.attachments ?? []);
      if (!message.queueId) delete chat.unread;
      const { wayBack } = chat;
      const left = wayBackAfter(chat, turn);
      if (left) chat.wayBack = left;
      else delete chat.wayBack;
      const live = this.#save(chat, turn, runtime);
      if (left !== wayBack) removeOtherBackRecords(this.#around.store.directory, chat);
      if (wantsName) void titles.name(chat, words.shown);
      const { generation } = gate;
      return { live, kind, message, prompt: words.prompt, putMailBack: mail.putBack, generation };
    } catch (error) {
      this.#takeBack(chat, before);
      mail.putBack();
      throw error;
    }
  }

  /** Saves a turn in which the agent works on the chat itself. */
  acceptOwnWork(chat: ChatRecord, work: OwnWork): AcceptedTurn {
    const message: TurnMessage = {
      text: "",
      ...(work === "review" && { workflowKind: "review", readOnly: true }),
    };
    const kind = kindOf(chat, message);
    const before = fieldsOf(chat);
    try {
      const turn = emptyTurn(chat, this.#billing(chat));
      if (kind.workflowKind) turn.workflowKind = kind.workflowKind;
      delete chat.unread;
      const live = this.#save(chat, turn, this.#around.agents.runtimeFor(chat));
      const { generation } = this.#around.gate;
      return { live, kind, message, prompt: "", putMailBack: () => undefined, generation };
    } catch (error) {
      this.#takeBack(chat, before);
      throw error;
    }
  }

  /** Settles when the agent has begun. */
  async begin(accepted: AcceptedTurn, work?: OwnWork): Promise<void> {
    const { live, generation } = accepted;
    const { chat, turn, runtime } = live;
    const { checkpoints, gate } = this.#around;
    const { cwd = "", scope = "scratch" } = chat;
    const mayWrite = checkpoints.beginTurn(chat.id, cwd, scope, turn.id).then(
      () => void (live.isRecorded = true),
      (error: unknown) => {
        if (isCancellation(error)) throw error;
        throw (isFull(error) && refusedWrite(error)) || new Error(notRecorded, { cause: error });
      },
    );
    // Whoever waits for it hears of a failure; there may be nobody.
    mayWrite.catch(() => undefined);
    await this.#waitForUpdate(live);
    const readiness = await live.whileStarting(runtime.prepare(chat));
    const { nativeBilling, sessionKey, googleAccountId, transition } = readiness;
    if (runtime.paidBy) this.#settlePayer(live, googleAccountId);
    if (nativeBilling) turn.nativeBilling = nativeBilling;
    if (sessionKey) turn.runtimeSessionKey = sessionKey;
    const access = await live.whileStarting(this.#lease(live));
    if (!isNativeAgent(turn)) gate.assertInferenceAvailable(generation);

    const earlier = { turns: chat.turns.slice(0, chat.turns.indexOf(turn)) };
    const session = runtime.sessions.find(chat, readiness);
    const news = accepted.message.context ?? "";
    const handoff = handoffContext(earlier, session?.seenTurns);
    if (handoff) turn.handoff = { turns: earlier.turns.length - (session?.seenTurns ?? 0) };
    const context = joined(handoff, news);
    turn.effort = this.#effort(accepted);
    const input: RuntimeTurnInput = {
      ...this.#input(accepted, access?.directory),
      ...(session && {
        sessionId: session.sessionId,
        ...(session.engineVersion && { sessionEngineVersion: session.engineVersion }),
      }),
      ...(context && { context }),
      ...(googleAccountId && { googleAccountId }),
      fullContext: () => joined(handoffContext(earlier), news),
      ...(access?.searchOwner && { searchOwner: access.searchOwner }),
      mcpServers: {
        ...this.#around.extensions?.effectiveMcpServers(),
        ...(access?.server && { [access.server.name]: access.server }),
      },
      mayWrite,
    };
    live.throwIfGivenUp();
    live.isWithAgent = true;
    // An agent that has ended the turn already may never say that it had begun.
    await Promise.race([runtime[work ?? "send"]?.(input), live.ended]);
    if (transition) this.#around.emit({ type: "runtime-session-transition", message: transition });
  }

  /** An agent that is being updated can't begin, and the user reads why. */
  async #waitForUpdate(live: LiveTurn): Promise<void> {
    const { agents, reports } = this.#around;
    const { chat, turn } = live;
    const tell = () => reports.turnChanged(chat, turn, { fields: true });
    const updated = agents.whileUpdated?.(turn, () => {
      // It may have been stopped meanwhile.
      if (live.outcome) return;
      turn.retry = "Updating";
      tell();
    });
    if (updated) await live.whileStarting(updated);
    if (!turn.retry) return;
    delete turn.retry;
    tell();
  }

  /** The turn was saved at once, with whoever pays for all that was known then. */
  #settlePayer({ chat, turn }: LiveTurn, googleAccountId: string | undefined): void {
    const { paying, reports } = this.#around;
    const payer = googleAccountId ? "google-subscription" : this.#keySource;
    if (!googleAccountId && !paying.getKey()) throw new UserError("local.send.connect");
    if (payer === turn.billingSource) return;
    turn.billingSource = payer;
    reports.turnChanged(chat, turn, { fields: true });
  }

  async #lease(live: LiveTurn) {
    const { chat, turn } = live;
    const { tools } = this.#around;
    const access = await tools?.begin(chat, turn);
    // Nobody else gives back what came after the end.
    if (live.outcome) await tools?.end(chat.id, turn.id);
    return access;
  }

  #billing(chat: ChatRecord, choice: AgentChoice = chat) {
    return this.#around.agents.runtimeFor(choice).paidBy?.(chat) ?? this.#keySource;
  }

  get #keySource() {
    return this.#around.paying.getApiBillingSource?.() ?? "google-api";
  }

  #save(chat: ChatRecord, turn: LiveTurn["turn"], runtime: AgentRuntime): LiveTurn {
    if (runtime.transport) turn.transport = runtime.transport;
    chat.turns.push(turn);
    chat.status = "running";
    try {
      this.#around.reports.change(chat, { immediate: true, turn });
    } catch (error) {
      throw refusedWrite(error) ?? new Error("This message could not be saved.", { cause: error });
    }
    return new LiveTurn(chat, turn, runtime);
  }

  /** Some of it may be on disk already. */
  #takeBack(chat: ChatRecord, before: ChatRecord): void {
    restoreFields(chat, before);
    this.#around.store.changed(chat, false, false);
  }

  #input({ live, kind, message, prompt }: AcceptedTurn, resultFolder: string | undefined) {
    const { chat, turn } = live;
    const { artifacts, extensions } = this.#around;
    const { attachments = [], text, displayText, replyTo } = message;
    const { host } = this.#around;
    const gemini = isNativeAgent(turn) ? undefined : resolveGeminiModel(turn.model ?? "");
    const skills = extensions?.effectiveSharedSkills() ?? [];
    // Codex looks for them in a home that chats of other workbenches share.
    const isCodexElsewhere = host !== undefined && isNativeAgent(turn) && turn.agent === "codex";
    const folders = [
      this.#attachmentFolder(chat),
      ...(chat.inheritedAttachmentRoots ?? []),
      ...(chat.additionalDirectories ?? []),
      resultFolder ?? artifacts,
      ...(isCodexElsewhere ? skills.map(({ path }) => path) : []),
    ];
    return {
      chatId: chat.id,
      turnId: turn.id,
      cwd: chat.cwd ?? "",
      permission: chat.permission ?? "ask",
      scope: chat.scope ?? "scratch",
      hasWorkspaceContext: kind.hasWorkspaceContext,
      executionMode: turn.executionMode ?? "default",
      readOnly: kind.readOnly,
      ...(kind.workflowKind && { workflowKind: kind.workflowKind }),
      ...(replyTo && { replyTo }),
      ...(host && { host }),
      ...(chat.customAgent && { customAgent: chat.customAgent }),
      model: modelName(gemini, turn.model),
      effort: turn.effort ?? "medium",
      prompt,
      routingPrompt: displayText ?? text,
      attachments: structuredClone([...attachments]),
      nativeAccount: isNativeAgent(turn),
      billingSource: turn.billingSource,
      extraDirs: folders.filter((folder) => existsSync(folder)),
      skills,
    };
  }

  /** Others may put files there while the turn runs. */
  #attachmentFolder({ id }: ChatRecord): string {
    const folder = join(this.#around.store.directory, id);
    try {
      return privateRuntimeDirectory(folder, ["attachments"]);
    } catch (error) {
      this.#around.onProblem(error);
      return join(folder, "attachments");
    }
  }

  #effort({ live, kind, message, prompt }: AcceptedTurn): Effort {
    const { turn, runtime } = live;
    const { effort = "medium", model = "" } = turn;
    const isNative = isNativeAgent(turn);
    if (effort === "xhigh" && !isNative && isAutomaticModel(model)) return "high";
    if (effort !== "auto" || runtime.choosesEffort) return effort;
    const facts = {
      promptText: prompt,
      executionMode: turn.executionMode,
      workflowKind: kind.workflowKind,
      hasAttachments: Boolean(message.attachments?.length),
    };
    if (isNative) return resolveNativeAutoEffort(facts);
    const route = resolveZundraAutoRoute({
      ...facts,
      requestedModel: model,
      requestedEffort: "auto",
    });
    return route?.thinkingLevel ?? "high";
  }
}

function checkModel(choice: ChatRecord, model: string | undefined): void {
  if (
    model !== undefined &&
    !(isZundraAgent(choice.agent ?? "zundra") && resolveGeminiModel(model))
  ) {
    throw new Error("Choose an available Zundra model for this turn.");
  }
  if (isNativeAgent(choice) || resolveGeminiModel(choice.model ?? "")) return;
  throw new UserError("error.unsupportedModel");
}

function modelName(gemini: ChatModel | undefined, model = ""): string {
  if (!gemini) return model;
  return isAutomaticModel(gemini.id) ? "auto" : gemini.geminiModel;
}

const joined = (...texts: string[]) => texts.filter(Boolean).join("\n\n");
