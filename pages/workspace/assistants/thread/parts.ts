// All that other parts of the workspace draw of an assistant's conversation; see the context that gives it to them.
export { AssistantBriefings } from "./briefings.tsx";
export { AssistantTurn } from "./assistant-turn.tsx";
export { AssistantActionCard } from "./action-receipt.tsx";
export { AssistantComposerTools } from "./composer-tools.tsx";
export { AssistantHeaderContact } from "./header-contact.tsx";
export { AssistantEntitlementBanner } from "../entitlement-banner.tsx";
export { AssistantInfoDrawer } from "./info-drawer.tsx";
export { LatestButton } from "./latest-button.tsx";
export { AssistantPinnedBar } from "./pinned-bar.tsx";
export { AssistantQueuedMessages } from "./queued-messages.tsx";
export { AssistantReplyBanner } from "./reply-banner.tsx";
export { AssistantSearchBar } from "./search-bar.tsx";
export { AssistantSelectionQuotePill } from "./selection-quote.tsx";
export { AssistantThreadIntro } from "./thread-intro.tsx";
export { AssistantToolbarActions } from "./toolbar-actions.tsx";
