// All that other parts of the workspace draw of an assistant's conversation; see the context that gives it to them.
export { AssistantBriefings } from "./actions/briefings.tsx";
export { AssistantTurn } from "./messages/assistant-turn.tsx";
export { AssistantActionCard } from "./actions/action-receipt.tsx";
export { AssistantComposerTools } from "./composer-tools.tsx";
export { AssistantHeaderContact } from "./header-contact.tsx";
export { AssistantEntitlementBanner } from "../entitlement-banner.tsx";
export { AssistantInfoDrawer } from "./info-drawer.tsx";
export { AssistantPinnedBar } from "./pinned-bar.tsx";
export { AssistantQueuedMessages } from "./messages/queued-messages.tsx";
export { AssistantReplyBanner } from "./replies/reply-banner.tsx";
export { AssistantSearchBar } from "./search/search-bar.tsx";
export { AssistantSelectionQuotePill } from "./replies/selection-quote.tsx";
export { AssistantThreadIntro } from "./thread-intro.tsx";
export { AssistantToolbarActions } from "./toolbar-actions.tsx";
