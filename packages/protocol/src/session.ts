export { sessionPatch, turnSubmission } from "./session/changes.ts";
export type { SessionPatch, TurnSubmission } from "./session/changes.ts";
export {
  attentionNotice,
  clientMessage,
  DevicePresence,
  serverMessage,
  sessionEvent,
  sessionFrame,
} from "./session/messages.ts";
export type {
  AttentionNotice,
  ClientMessage,
  ServerMessage,
  SessionEvent,
} from "./session/messages.ts";
export {
  normalizeNativeTokenUsage,
  presentSessionResult,
  presentSessionSummary,
  settleSessionSelection,
} from "./session/presentation.ts";
export {
  indexPage,
  replyQuote,
  sessionConfig,
  sessionDocument,
  sessionRequest,
  sessionSelection,
  sessionSummary,
  sessionTurn,
  tokenBreakdown,
  turnContextUsage,
  turnReaction,
  turnSelection,
  turnUsage,
  visibleItem,
} from "./session/records.ts";
export type {
  SessionConfig,
  SessionDocument,
  SessionRequest,
  SessionSelection,
  SessionSummary,
  SessionTurn,
  TokenBreakdown,
  TurnUsage,
} from "./session/records.ts";
