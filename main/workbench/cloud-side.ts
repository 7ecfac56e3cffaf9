import type { ToolDefinition } from "@zundra/gateway/tools/catalog";
import type { PermissionRules } from "@zundra/protocol/records/extensions";
import type { PeerMail } from "./contracts/peer-mail.ts";
import type { ToolServiceOptions } from "./tools/service/service-options.ts";
import type { TurnOwner } from "./tools/turn-artifacts.ts";

/** What a workbench gets from elsewhere whose chats belong to the cloud. All of it is about the turn that runs. */
export interface CloudSide {
  /** The turn that is worked on, by the cloud's names. */
  turn: () => TurnOwner;
  /** Has a tool work there, where it has to. */
  delegatedCall: NonNullable<ToolServiceOptions["delegatedCall"]>;
  additionalTools: () => readonly ToolDefinition[];
  /** Other chats are there. */
  callPeers: NonNullable<ToolServiceOptions["peers"]>["call"];
  /** What they wrote to this one. */
  takeMail: () => Promise<PeerMail>;
  /** What the user always wants agents to know. */
  instructions: () => string;
  /** What the user of this computer allows and forbids. */
  permissionRules: () => PermissionRules;
}
