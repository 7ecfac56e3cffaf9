import type { CodexHomes } from "../extensions/extensions.ts";
import type { ChatAttachment } from "@zundra/protocol/records/attachment";
import type { ChatRecord } from "@zundra/protocol/records/chat";
import type { TurnItem, TurnRecord } from "@zundra/protocol/records/turn";
import type { AgentChoice } from "../contracts/chat-routing.ts";
import type { Eraser } from "../chats/chat-remains.ts";
import type { AccountModels } from "../chats/selection-rules.ts";
import type { AgentRuntime, RuntimeToolServer } from "../contracts/runtime-contract.ts";

/** What chats and turns need of the agents. `agents/` gives it. */
export interface AgentRoom {
  /** Who works on such a chat: the same object each time, as long as the program runs. Starts nothing. */
  runtimeFor: (choice: AgentChoice) => AgentRuntime;
  /** The models of the user's own accounts. */
  models: AccountModels;
  /** Settings, folders or tools have changed, of one chat or of all: next turns load their session anew. */
  forgetLoaded: (chatId?: string) => void;
  /** Removes all that any agent still knows of deleted chats. */
  forget?: Eraser;
  /**
   * Ends what uses the program's Gemini key: gateways, and the engine behind them. Their turns have been
   * cancelled before; turns on the user's own accounts go on.
   */
  stopInference: () => Promise<void>;
  /** Settles when nobody replaces the tool that works on such chats. `onWait` hears that somebody does. */
  whileUpdated?: (choice: AgentChoice, onWait: () => void) => Promise<void>;
  /** Ends processes that wait for work, and tells whether none is left; the next message starts them again. */
  restCodex?: () => Promise<boolean>;
  /** Ends everything. Can be called twice; the next turn starts anew. */
  stop: () => Promise<void>;
  /** Where the Codex tools keep what they know of tool servers and skills, if there are such. */
  codexHomes?: CodexHomes;
}

/** The program's own tools, as far as turns need them. `tools/` gives it. */
export interface TurnTools {
  /** Lets the turn's agent use them. Nothing comes back while none are offered. */
  begin: (chat: ChatRecord, turn: TurnRecord) => Promise<TurnToolAccess | undefined>;
  /**
   * An item has come or changed, in the turn's own list or in a helper's: what is known of its call or
   * search is put on it. The caller saves and tells the turn.
   */
  complete: (chat: ChatRecord, turn: TurnRecord, item: TurnItem) => void;
  /**
   * The user wants the turn to stop. Its agent may take seconds for that, but moves nothing in the user's windows any
   * more.
   */
  leaveWindows: (chatId: string, turnId: string) => void;
  /** The turn is over or given up: withdraws the tools and the questions of running calls. */
  end: (chatId: string, turnId: string) => Promise<void>;
}

export interface TurnToolAccess {
  /** Goes to the agent with its other tool servers, by this name. */
  server?: RuntimeToolServer;
  /** Under which the gateway tells of the turn's web searches. */
  searchOwner?: string;
  /** Where results are kept, for the agent to read. */
  directory?: string;
}

/** What a message carries. `files/` gives it. */
export interface TurnFiles {
  /** Fails with a sentence for the user. */
  assertInputAttachment: (chat: ChatRecord, attachment: ChatAttachment) => void;
}
