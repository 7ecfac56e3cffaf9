import type { WorkbenchEvent } from "@zundra/protocol/records/events";
import type { Clock } from "@zundra/system/clock";
import type { ChatStore } from "./chats/chat-store.ts";
import type { CloudSide } from "./cloud-side.ts";
import type { PayingOptions } from "./contracts/paying-options.ts";
import type { EngineHost } from "./engine/host.ts";
import type { ZundraCustomizations } from "./extensions/customizations/customizations.ts";
import type { Extensions } from "./extensions/extensions.ts";
import type { ZundraGoogleAccount } from "./google/account/google-account.ts";
import type { GoogleWorkspaceOptions } from "./google/workspace-connection.ts";
import type { InferenceGate } from "./inference-gate.ts";
import type { CoreEngine } from "./provisioning/core-engine.ts";
import type { RuntimeDependencies } from "./provisioning/runtime-dependencies.ts";
import type { ToolReplacements } from "./provisioning/tool-replacements.ts";
import type { Subscription } from "./subscription/subscription.ts";
import type { GatewayFunctions } from "./tools/gateway-functions.ts";
import type { ToolServiceOptions } from "./tools/service/service-options.ts";
import type { ProgramTools } from "./tools/turn-tools.ts";
import type { AgentRoom } from "./turns/turn-neighbours.ts";

export interface AccountOptions {
  /** Whether somebody is signed in. */
  authorize?: () => boolean;
  /** Whose peer sessions these are; "local" where it is absent. */
  getPeerUid?: () => string | undefined;
}

/** The agents' programs. */
export interface EngineOptions {
  /** The Codex tool that passed its check; throws while there is none. */
  getCoreBinary: () => string;
  core?: CoreEngine;
  /** One object for the whole program: two downloads would write the same folder. */
  dependencies: RuntimeDependencies;
  /** Network and proxy variables of every child. */
  engineEnv?: () => Promise<Record<string, string>>;
  templatePath: string;
  /** Tools of the user's that the program is updating right now. */
  replacements?: ToolReplacements;
  /** Doubles of the services that the agents' makers run, for tests alone. */
  testAddresses?: { anthropic?: string | undefined; openai?: string | undefined };
  /** The program that agents start to reach our own tools. */
  toolBridge?: { command: string; args: string[] };
}

/** What the agents' room gets of the Workbench. */
export interface AgentSurroundings {
  options: WorkbenchOptions;
  extensions: Extensions;
  customizations: ZundraCustomizations;
  store: ChatStore;
  gate: InferenceGate;
  /** The program's own tools, and who hears of the searches that gateways make. */
  tools: ProgramTools;
  /** The user's AI plan with Google. */
  subscription?: Subscription | undefined;
  emit: (event: WorkbenchEvent) => void;
}

/**
 * What the Workbench needs of the program around it, in groups, so that a family can pass on just what its members
 * use. Functions are asked at each use: what they give may change.
 */
export interface WorkbenchOptions {
  /** Every file of the Workbench lies below it. */
  root: string;
  /** Where new chats get their folders; "workspaces" below the root where it is absent. */
  workspaceDirectory?: string;
  paying: PayingOptions;
  account: AccountOptions;
  engines: EngineOptions;
  /** The program's own engine. Where this system has none, "zundra" works on the Codex tool. */
  ownEngine?: EngineHost | undefined;
  /** The user's own account with Google, whose AI plan can pay. Absent where the engine can't hold one. */
  googleAccount?: ZundraGoogleAccount | undefined;
  /** Absent where the build has no client at Google. */
  googleWorkspace?: GoogleWorkspaceOptions | undefined;
  /** Windows of other applications. Absent where agents can't use them. */
  computer?: ToolServiceOptions["computer"];
  /** Where the chats belong to the cloud, and are only worked on here. */
  cloud?: CloudSide | undefined;
  /** How the program's own tools reach Google and the web, where tests have another way. */
  toolGateway?: GatewayFunctions;
  /** With which agents use pages of the web, where windows can hold them. */
  browser?: ToolServiceOptions["browser"];
  /** Other agents than the real ones, for tests. */
  makeAgents?: (surroundings: AgentSurroundings) => AgentRoom;
  /** Where the program's pages come from: they alone may show previews of projects in a frame. */
  pageOrigins?: readonly string[];
  clock?: Clock;
  /** Folders of this computer in which chats of the cloud work. */
  sharedFolders?: (() => readonly string[]) | undefined;
  /** The one in which such a chat works. */
  mountedFolder?: ((chatId: string) => string | undefined) | undefined;
  /** Told of failures that reach no caller: files that can't be read or saved, mostly. */
  onProblem: (error: unknown) => void;
}
