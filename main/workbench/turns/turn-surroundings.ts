import type { ChatRecord } from "@zundra/protocol/records/chat";
import type { WorkbenchEvent } from "@zundra/protocol/records/events";
import type { TurnItem } from "@zundra/protocol/records/turn";
import type { PeerMail } from "../contracts/peer-mail.ts";
import type { ChatReports } from "../chats/chat-reports.ts";
import type { ChatStore } from "../chats/chat-store.ts";
import type { ChatTitles } from "../chats/chat-titles.ts";
import type { StagedSelections } from "../chats/staged-selections.ts";
import type { CheckpointStore } from "../checkpoints/checkpoint-store.ts";
import type { TurnHost } from "../contracts/runtime-contract.ts";
import type { InferenceGate } from "../inference-gate.ts";
import type { UsageRecorder } from "../usage/usage-recorder.ts";
import type { AccountOptions } from "../workbench-options.ts";
import type { PayingOptions } from "../contracts/paying-options.ts";
import type { LiveTurn } from "./live-turn.ts";
import type { Requests } from "./requests.ts";
import type { TurnExtensions } from "../contracts/turn-extensions.ts";
import type { AgentRoom, TurnFiles, TurnTools } from "./turn-neighbours.ts";

/** Everything that turns use of the Workbench. What may be missing is not there yet, or not on this system. */
export interface TurnSurroundings {
  store: Pick<ChatStore, "open" | "summary" | "directory" | "changed">;
  reports: ChatReports;
  selections: StagedSelections;
  checkpoints: CheckpointStore;
  requests: Requests;
  titles: Pick<ChatTitles, "begin" | "name" | "suggest">;
  usage: Pick<UsageRecorder, "recordTurn">;
  gate: InferenceGate;
  agents: AgentRoom;
  tools?: TurnTools | undefined;
  files?: TurnFiles | undefined;
  extensions?: TurnExtensions | undefined;
  /** For agents of another workbench. */
  host?: TurnHost | undefined;
  paying: PayingOptions;
  account: AccountOptions;
  /** Takes what other chats have written to this one. */
  takeMail: (chat: ChatRecord) => PeerMail;
  /** An item of a running turn is new or has changed. */
  itemChanged: (live: LiveTurn, item: TurnItem) => void;
  /** Where results are kept that agents make. */
  artifacts: string;
  emit: (event: WorkbenchEvent) => void;
  onProblem: (error: unknown) => void;
}
