import { realpathSync } from "node:fs";
import { join, resolve } from "node:path";
import type { BridgeSubscriptionTurnStart } from "@zundra/protocol/bridge";
import type { LinkedTextRequest } from "@zundra/protocol/records/google-account";
import { permissionSchema, scopeSchema } from "@zundra/protocol/records/choices";
import type { TurnItem, TurnRecord } from "@zundra/protocol/records/turn";
import type { BlobOwner } from "@zundra/protocol/signed-addresses";
import { structuredContentOf } from "@zundra/protocol/tool-results";
import { UserError } from "@zundra/protocol/user-error";
import { isRecord, textOf } from "@zundra/protocol/values";
import type { CloudPeers } from "../../cloud/peer-mail.ts";
import { CloudWorkspaceTools } from "../../cloud/workspace-tools.ts";
import { isInside } from "../../files/inside.ts";
import { mediaArtifactDirectoryParts } from "../../files/runtime-paths.ts";
import type { PeerMail } from "../../workbench/contracts/peer-mail.ts";
import type { ZundraGoogleAccount } from "../../workbench/google/account/google-account.ts";
import type { LinkedTurn } from "../../workbench/subscription/linked-turn.ts";
import type { ZundraSubscriptionToolClient } from "../../workbench/subscription/tool-client.ts";
import type { ToolLeaseOwner } from "../../workbench/tools/service/service-options.ts";
import type { LentTools, ProgramTools } from "../../workbench/tools/turn-tools.ts";
import type { SubscriptionCallbacks, SubscriptionTurns } from "../services.ts";
import { fetchMessageFiles, type FileRules, type MessageFile } from "../message-files.ts";
import { additionalTools, asToolResult } from "../turns/cloud-tools.ts";
import { WaitingMail } from "../turns/waiting-mail.ts";
import { MadeFiles } from "./made-files.ts";

const geminiModel = /^gemini-[a-z0-9.-]+$/;
const efforts = ["low", "medium", "high", "xhigh"];
const longestText = 120_000;
const longestPrompt = 2_000_000;
const textMs = 165_000;

const filesOfTexts: FileRules = {
  place: /^workspaces\/[-\w.]+\/attachments\/[\w-]+\/content$/,
  unsupported: "Unsupported subscription attachment.",
  unavailable: "Subscription attachment unavailable.",
  damaged: "Subscription attachment integrity failed.",
};
const filesOfTurns: FileRules = {
  place:
    /^(?:cas\/[a-f0-9]{2}\/[a-f0-9]{64}|workspaces\/[-\w.]+\/attachments\/[\w-]+\/(?:content|upload))$/,
  unsupported: "unsupported_subscription_attachment",
  unavailable: "subscription_attachment_unavailable",
  damaged: "subscription_attachment_integrity",
};

const titleForm = {
  type: "text",
  mime_type: "application/json",
  schema: { type: "object", properties: { title: { type: "string" } }, required: ["title"] },
};

const worksInCloud =
  "This project lies in a cloud workspace. Read, search and change its files and run its commands only with the zundra_workspace tools. The folder that you are in is temporary and no part of the project: never use your own file and terminal tools for the project.";

export interface LinkedSubscriptionOptions extends BlobOwner {
  /** Where the program keeps its data. */
  home: string;
  /** Of the workspace service. */
  origin: string;
  account: Pick<ZundraGoogleAccount, "identity" | "inspect" | "snapshot">;
  client: Pick<ZundraSubscriptionToolClient, "create" | "linkedChat" | "linkedStreamChat">;
  tools: Pick<ProgramTools, "lend">;
  peers: Pick<CloudPeers, "call" | "takeMail">;
}

type TurnName = Pick<BridgeSubscriptionTurnStart, "chatId" | "turnId">;

interface CheckedTurn {
  accountId: string;
  effort: string;
  files: readonly MessageFile[];
  folder: string | undefined;
  /** Where the project lies in the cloud. */
  project: CloudWorkspaceTools | undefined;
}

/** Lets chats of the cloud work on the Google AI plan of the user, which only the engine on their computer can use. */
export class LinkedSubscription implements SubscriptionTurns {
  readonly #options: LinkedSubscriptionOptions;
  /** By chat and turn. */
  readonly #mail = new Map<string, WaitingMail>();

  constructor(options: LinkedSubscriptionOptions) {
    this.#options = options;
  }

  async email(): Promise<string | undefined> {
    const { connected, email } = await this.#options.account.inspect();
    return connected ? email : undefined;
  }

  notice(chatId: string, turnId: string): void {
    this.#mailOf({ chatId, turnId }).notice();
  }

  /** Answers one request, without a chat. Fails with sentences. */
  async text({ text, model, effort, files }: LinkedTextRequest, email: string): Promise<string> {
    const { account, client } = this.#options;
    const accountId = account.identity();
    if (accountId === undefined || account.snapshot().email !== email) {
      throw new Error("Connect the selected Google account on this device.");
    }
    const isShort = typeof text === "string" && Buffer.byteLength(text) <= longestText;
    if (!isShort || !geminiModel.test(textOf(model)) || !efforts.includes(effort)) {
      throw new Error("Invalid subscription request.");
    }
    const signal = AbortSignal.timeout(textMs);
    const given = await fetchMessageFiles(files, filesOfTexts, this.#options, signal);
    return client.linkedChat(text, { model, effort }, accountId, given, signal);
  }

  /** Fails with codes. */
  async run(
    start: BridgeSubscriptionTurnStart,
    folder: string | undefined,
    callbacks: SubscriptionCallbacks,
    signal: AbortSignal,
  ): Promise<{ text?: string }> {
    const { account, origin } = this.#options;
    const { chatId, turnId, prompt, model, email, execution, workspaceTools } = start;
    const { connected, email: own } = await account.inspect();
    const accountId = connected ? account.identity() : undefined;
    if (accountId === undefined || (email !== undefined && email !== own)) {
      throw new Error("subscription_device_offline");
    }
    const isRequest = prompt !== "" && Buffer.byteLength(prompt) <= longestPrompt;
    if (!isRequest || !geminiModel.test(model)) throw new Error("invalid_subscription_request");
    const isInCloud = execution === "cloud";
    if (isInCloud && folder !== undefined) throw new Error("invalid_cloud_workspace_grant");
    const project = isInCloud ? new CloudWorkspaceTools(workspaceTools, origin) : undefined;
    const files = await fetchMessageFiles(start.files, filesOfTurns, this.#options, signal);
    const effort = efforts.find((known) => known === start.effort) ?? "high";
    const isTitle = [chatId, turnId].every((id) => id.endsWith("-title")) && files.length === 0;
    return isTitle
      ? this.#nameChat(start, { accountId, effort }, callbacks, signal)
      : this.#work(start, { accountId, effort, files, folder, project }, callbacks, signal);
  }

  async #nameChat(
    { model, prompt }: BridgeSubscriptionTurnStart,
    { accountId, effort }: Pick<CheckedTurn, "accountId" | "effort">,
    { delta }: SubscriptionCallbacks,
    signal: AbortSignal,
  ): Promise<{ text: string }> {
    const request = {
      model,
      input: prompt,
      response_format: [titleForm],
      generation_config: {
        thinking_level: effort,
        thinking_summaries: "none",
        max_output_tokens: 128,
      },
    };
    const guard = { expectedAccountId: accountId, requireCompleted: true };
    const answer = await this.#options.client.create(request, signal, undefined, guard);
    const text = textOf(answer.output_text);
    delta(text);
    return { text };
  }

  async #work(
    start: BridgeSubscriptionTurnStart,
    checked: CheckedTurn,
    callbacks: SubscriptionCallbacks,
    signal: AbortSignal,
  ): Promise<{ text: string }> {
    const { home, client } = this.#options;
    const { chatId, turnId, prompt, model } = start;
    const { accountId, effort, files, folder, project } = checked;
    const turn: TurnRecord = {
      id: turnId,
      status: "inProgress",
      startedAt: new Date().toISOString(),
      agent: "zundra",
      items: [],
    };
    const made = new MadeFiles({
      folder: join(home, ...mediaArtifactDirectoryParts(chatId, turnId)),
      send: callbacks.artifact,
      publish: project && ((file) => project.publish(file, signal)),
    });
    const tell = tellItems(turn, callbacks.item);
    const changed = () => {
      made.look();
      tell();
    };
    const tools = await this.#lendTools(start, checked, turn, changed, signal);
    try {
      const { text } = await client.linkedStreamChat(
        {
          sessionIdentity: { uid: this.#options.uid, chatId },
          accountId,
          prompt: project ? `${worksInCloud}\n\n${prompt}` : prompt,
          selected: { model, effort },
          files,
          localCwd: folder,
          permission: permissionSchema.safeParse(start.permission).data ?? "ask",
          scope: scopeSchema.safeParse(start.scope).data,
          cloudWorkspace: project !== undefined,
          mcpServers: serversOf(start, tools, project),
          accountExtensions: start.extensions,
          onDelta: callbacks.delta,
          onThought: callbacks.thought,
          onItem(item) {
            addItem(turn, item);
            tools?.complete();
            changed();
          },
          bindSteer: callbacks.control,
          bindReadImages: tools?.bindImages,
          peerBoundary: () => this.#takeMail(start),
          confirmTool: ({ params }, cwd) => callbacks.confirm(toolOf(params), { ...params, cwd }),
        },
        signal,
      );
      await made.sent();
      return { text };
    } finally {
      await made.sent().catch(() => undefined);
      this.#mail.delete(`${chatId}:${turnId}`);
      await tools?.end().catch(() => undefined);
    }
  }

  /** Without them a turn in the cloud could do nothing; any other goes on. */
  async #lendTools(
    start: BridgeSubscriptionTurnStart,
    { effort, folder, project }: CheckedTurn,
    turn: TurnRecord,
    changed: () => void,
    signal: AbortSignal,
  ): Promise<LentTools | undefined> {
    const { home, tools, peers } = this.#options;
    const { chatId, turnId, model } = start;
    const capabilities = await project?.preferences(signal);
    const additional = additionalTools(start.additionalTools);
    const elsewhere: ToolLeaseOwner["elsewhere"] = {
      peers: {
        call: (_owner, ...order) => peers.call(start, ...order),
        take: () => this.#takeMail(start),
      },
      async delegatedCall(_owner, name, args, _id, ended) {
        const isTheirs = name === "schedule_task" || additional.some((tool) => tool.name === name);
        if (!project || !isTheirs) return undefined;
        return asToolResult(await project.callBuiltin(name, args, ended));
      },
    };
    const places = [folder ?? "", join(home, ...mediaArtifactDirectoryParts(chatId, turnId))];
    const owner: ToolLeaseOwner = {
      chatId,
      turnId,
      model,
      effort,
      forceSubscription: true,
      additionalTools: additional,
      elsewhere,
      capabilities,
      readPath: project?.readPath,
      validateReference: folder === undefined ? undefined : (path) => fileIn(places, path),
    };
    try {
      return await tools.lend(owner, turn, changed);
    } catch (error) {
      if (project) throw error;
      return undefined;
    }
  }

  #mailOf({ chatId, turnId }: TurnName): WaitingMail {
    const key = `${chatId}:${turnId}`;
    const mail = this.#mail.get(key) ?? new WaitingMail();
    this.#mail.set(key, mail);
    return mail;
  }

  #takeMail({ chatId, turnId }: TurnName): Promise<PeerMail> {
    const turn = { chatId, turnId };
    return this.#mailOf(turn).take(() => this.#options.peers.takeMail(turn));
  }
}

/** What the user is asked about. */
const toolOf = ({ toolName, command }: Record<string, unknown>): string =>
  textOf(toolName) || textOf(command) || "run_command";

/** The real path of a file that the turn may read here. */
function fileIn(places: readonly string[], path: string): string {
  const real = realpathSync(resolve(places[0] ?? "", path));
  if (!places.some((place) => isInside(place, real))) throw new UserError("error.outsideScope");
  return real;
}

/** What the agent has beside its own tools. */
function serversOf(
  { workspaceTools }: BridgeSubscriptionTurnStart,
  tools: LentTools | undefined,
  project: CloudWorkspaceTools | undefined,
): NonNullable<LinkedTurn["mcpServers"]> {
  return {
    ...(tools && { [tools.server.name]: tools.server }),
    ...(project &&
      workspaceTools && {
        zundra_workspace: {
          name: "zundra_workspace",
          url: workspaceTools.url,
          headers: { Authorization: `Bearer ${workspaceTools.token}` },
        },
      }),
  };
}

function addItem({ items }: TurnRecord, item: TurnItem): void {
  const known = items.find(({ id }) => id === item.id);
  if (!known) items.push({ ...item });
  else
    Object.assign(
      known,
      item,
      item.mediaResult === undefined && { mediaResult: known.mediaResult },
    );
}

/** Tells each state of an item once, with what the program's tools have answered to its call. */
function tellItems({ items }: TurnRecord, tell: (item: TurnItem) => void): () => void {
  const told = new Map<string, string>();
  return () => {
    for (const item of items) {
      const { mediaResult, result } = item;
      const isMissing = mediaResult !== undefined && !structuredContentOf(result);
      const own = isRecord(result) ? result : {};
      const shown = isMissing
        ? { ...item, result: { ...own, structuredContent: mediaResult } }
        : item;
      const text = JSON.stringify(shown);
      if (told.get(item.id) === text) continue;
      told.set(item.id, text);
      tell(structuredClone(shown));
    }
  };
}
