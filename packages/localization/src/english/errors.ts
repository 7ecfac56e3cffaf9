import type { LanguageCatalog } from "../catalog.ts";

/** How to go on without credits: said wherever they have run out. */
const creditRecoveryOptions = "Add a Gemini API key, connect Google AI, or top up in Settings.";

export const errors: LanguageCatalog = {
  "error.engineCleanup": "Local agent is still closing. Wait a moment, then reopen Zundra.",
  "error.interfaceBody": "Your conversation is saved. Reopen the workspace to continue.",
  "error.interfaceTitle": "Unable to display the workspace",
  "error.interfaceRetry": "Try again",
  "error.interfaceDetails": "Error details",
  "error.keyRequired": "Sign in with your Google Account in Settings to continue.",
  "error.keyToSend": "Sign in with your Google Account to send messages.",
  "error.creditsExhausted": `Out of Zundra credits. ${creditRecoveryOptions}`,
  "error.creditsExhaustedApiOnly":
    "Out of Zundra credits. Add a Gemini API key or top up credits in Settings.",
  "error.enterKey": "Sign in to continue.",
  "error.recoveryStart": "Couldn’t restore settings automatically. Please try again.",
  "error.recoveryExited": "Couldn’t finish restoring settings. Please try again.",
  "error.recoveryUnavailable": "Settings recovery is temporarily unavailable. Please try again.",
  "error.daemonTimeout": "The request took too long to respond. Please try again.",
  "error.daemonIncomplete":
    "Some integration settings weren't restored. Choose Disconnect all to try again. The recovery record was kept.",
  "error.restoreIncomplete":
    "Settings weren't fully restored. Choose Disconnect all in Settings, then quit again.",
  "error.unknownIntegration": "Unknown integration.",
  "error.externalIntegration":
    "This integration was set up outside this session, so its settings were left unchanged.",
  "error.claudeOwned": "Another session is managing Claude's settings.",
  "error.integrationPaused":
    "This app version hasn't been verified yet, so the Gemini integration is paused. The app itself works as usual.",
  "error.linkBlocked": "This link can't be opened.",
  "error.insecureSignIn": "Sign-in didn't return a secure URL.",
  "error.unknownAction": "Unknown chat action.",
  "error.engineMissing":
    "A required workspace component is missing. Reinstall Zundra to continue; your chats are preserved.",
  "error.engineMismatch":
    "Workspace components need to be updated for this version of Zundra. Reinstall the app to continue.",
  "error.engineStopped":
    "The agent connection stopped. Your chats are saved. Send a message to reconnect.",
  "error.engineExited": "The agent stopped unexpectedly. Your chat history is saved.",
  "error.engineNotRunning": "The agent isn't running.",
  "error.engineTimeout": "The agent didn't respond in time.",
  "error.engineVersionData":
    "This workspace uses a different engine version of Zundra. Your chat history is safe.",
  "error.engineMigration":
    "This workspace needs an update before opening. Your chat history is safe.",
  "error.chooseModel": "Choose an available model for this agent.",
  "error.unsupportedModel": "This Gemini model isn't supported.",
  "error.unsupportedEffort": "This thinking level isn't supported.",
  "error.permissionMode": "Choose a valid access setting.",
  "error.scopeKind": "Choose a valid workspace.",
  "error.folderMissing": "Choose a folder that exists.",
  "error.stopBeforeSettings":
    "Stop the current response before changing the model, workspace, or access.",
  "error.stopBeforeArchive": "Stop this chat before archiving it.",
  "error.stopBeforeDelete": "Stop this chat before deleting it.",
  "error.chatBusy": "This chat is still working. Stop it or wait for it to finish.",
  "error.emptyMessage": "Write a message or attach a file.",
  "error.messageTooLong": "That message is too long. Attach large documents as files instead.",
  "error.notRunning": "Nothing is running in this chat.",
  "error.waitForTurn": "Wait for the current response to finish.",
  "error.attachmentTooLarge": "Attachments must be files under 40 MB.",
  "error.attachmentScope": "This attachment does not belong to this chat.",
  "error.invalidPath": "This file path isn't valid.",
  "error.outsideScope": "This file is outside this chat's workspace.",
  "error.imageUnavailable": "Couldn’t display this image.",
  "error.imageMissing": "This image is no longer available.",
  "error.requestExpired": "This request is no longer waiting for a response.",
  "error.chatNotFound": "Chat not found.",
  "error.historyFormat": "Couldn’t read chat history format. Your existing data was kept safe.",
  "error.historyUnreadable": "Couldn’t open this chat’s history. Your existing data was kept safe.",
  "error.stopBeforeTools": "Finish or stop active chats before changing tools.",
  "error.mcpName": "Use only letters, numbers, dashes, or underscores in the server name.",
  "error.mcpTarget": "Enter a command or an HTTPS URL.",
  "error.mcpHttps": "Remote MCP servers must use HTTPS.",
  "error.mcpArgs": "Arguments must be a JSON array of strings.",
  "error.mcpUnknown": "Choose a server managed by Zundra.",
  "error.marketplaceSource": "Choose a local marketplace folder or an HTTPS repository URL.",
  "error.pluginUnknown": "Choose a plugin from the current marketplace list.",
  "error.pluginNotInstalled": "Choose an installed plugin.",
  "error.skillUnknown": "Choose a skill from the current list.",
  "error.skillFolder": "Choose a folder that contains a SKILL.md file.",
  "error.skillExists": "A skill with this name already exists.",
  "error.gitFolder": "Choose a project folder that exists.",
  "error.gitBranch": "Choose an available Git branch.",
  "error.gitBusy": "Another Git operation is in progress. Wait for it to finish.",

  "feedback.credits.title": "Out of Zundra credits",
  "feedback.credits.body": creditRecoveryOptions,
  "feedback.credits.bodyApiOnly": "Add a Gemini API key or top up credits in Settings.",
  "feedback.credits.bodySwitch": "Switch your active source or top up credits in Settings.",
  "feedback.toolCredits.body":
    "Requires a Gemini API key or Zundra credits (not Google AI). Add one in Settings.",
  "feedback.toolCreditsImage.body":
    "Requires a Gemini API key, Zundra credits, or Codex account. Configure in Settings.",
  "feedback.key.title": "Request couldn’t be verified",
  "feedback.key.body":
    "Your session could not be verified. Check your account in Settings and try again.",
  "feedback.apiKeyInvalid.title": "Gemini API key invalid",
  "feedback.apiKeyInvalid.body": "Update your key, or switch to Google AI or Zundra credits.",
  "feedback.apiKeyInvalid.bodyApiOnly": "Update your key or use Zundra credits to continue.",
  "feedback.apiKeyInvalid.bodySwitch": "Update your key or switch your active source in Settings.",
  "feedback.subscriptionQuota.title": "Google AI quota reached",
  "feedback.subscriptionQuota.body": "Add a Gemini API key or use Zundra credits to continue.",
  "feedback.subscriptionQuota.bodyReset":
    "Resets in {reset}. Add a Gemini API key or use Zundra credits to continue.",
  "feedback.subscriptionQuota.bodySwitch": "Switch your active source in Settings to continue.",
  "feedback.subscriptionQuota.bodyResetSwitch":
    "Resets in {reset}. Switch your active source in Settings to continue.",
  "feedback.apiKeyQuota.title": "Gemini API quota reached",
  "feedback.apiKeyQuota.body": "Wait a moment, or switch to Google AI or Zundra credits.",
  "feedback.apiKeyQuota.bodyReset":
    "Resets in {reset}. Wait a moment, or switch to Google AI or Zundra credits.",
  "feedback.apiKeyQuota.bodyApiOnly": "Wait a moment, or switch to Zundra credits.",
  "feedback.apiKeyQuota.bodyResetApiOnly":
    "Resets in {reset}. Wait a moment, or switch to Zundra credits.",
  "feedback.apiKeyQuota.bodySwitch": "Wait a moment, or switch your active source in Settings.",
  "feedback.apiKeyQuota.bodyResetSwitch":
    "Resets in {reset}. Wait a moment, or switch your active source in Settings.",
  "feedback.creditsQuota.body": "Wait a moment, or switch to Google AI or a Gemini API key.",
  "feedback.creditsQuota.bodyApiOnly": "Wait a moment, or add a Gemini API key.",
  "feedback.creditsQuota.bodySwitch": "Wait a moment, or switch your active source in Settings.",
  "feedback.googleAuth.title": "Google AI sign-in expired",
  "feedback.googleAuth.body": "Reconnect Google AI, or switch to an API key or Zundra credits.",
  "feedback.googleAuth.bodySwitch": "Reconnect Google AI or switch your active source in Settings.",
  "feedback.quota.title": "High demand right now",
  "feedback.quota.body":
    "The service is temporarily busy or rate-limited. Wait a moment and try again.",
  "feedback.account.title": "Sign in to continue",
  "feedback.account.body": "Your account session needs attention. Open Settings to sign in again.",
  "feedback.agentAccount.body": "Reconnect your agent account in Settings to continue.",
  "feedback.action.addApiKey": "Add API key",
  "feedback.action.updateApiKey": "Update API key",
  "feedback.action.connectGoogleAi": "Connect Google AI",
  "feedback.action.reconnectGoogleAi": "Reconnect Google AI",
  "feedback.action.zundraCredits": "Zundra credits",
  "feedback.action.switchSource": "Switch source",
  "feedback.action.manageAccess": "Manage access",
  "feedback.action.agentAccounts": "Agent accounts",
  "feedback.network.title": "Connection interrupted",
  "feedback.responseStream.title": "Response interrupted",
  "feedback.responseStream.body":
    "The service returned an incomplete response. Your completed work is preserved. Retry this message to continue.",
  "feedback.network.body":
    "Zundra couldn’t reach the service. Check your internet connection and try again.",
  "feedback.file.title": "File unavailable",
  "feedback.file.body": "A required file is no longer available. Reattach the file and try again.",
  "feedback.readMissing.title": "File not found",
  "feedback.readMissing.body": "The file wasn’t found at the requested path.",
  "feedback.editConflict.title": "Edit didn’t match the file",
  "feedback.editConflict.body":
    "The replacement didn’t match the current file. Read it again and apply a smaller, exact edit.",
  "feedback.readFailed.body": "Zundra couldn’t open this file. Check the path and try again.",
  "feedback.permission.title": "Permission required",
  "feedback.permission.body":
    "This chat doesn’t have access to that location. Choose an allowed folder or update permissions.",
  "feedback.scope.title": "Outside workspace folder",
  "feedback.scope.body":
    "This file is outside the current workspace. Add the folder or update permissions to continue.",
  "feedback.webBlocked.title": "Website access blocked",
  "feedback.webBlocked.body":
    "This website blocked automated access or requires sign-in. Try another source.",
  "feedback.webMissing.title": "Page not found",
  "feedback.webMissing.body":
    "This page is unavailable or no longer exists. Check the link or try another source.",
  "feedback.webLimited.title": "Website rate limit",
  "feedback.webLimited.body":
    "This website is limiting requests right now. Wait a moment or try another source.",
  "feedback.webFormat.title": "Unsupported page format",
  "feedback.webFormat.body": "This link or file format can’t be read directly. Try another source.",
  "feedback.webNetwork.title": "Website unreachable",
  "feedback.webNetwork.body":
    "The website couldn’t be reached in time. Try again later or use another source.",
  "feedback.webFailed.title": "Couldn’t read this page",
  "feedback.webFailed.body": "This page couldn’t be loaded. Try another source or retry later.",
  "feedback.searchFailed.body": "Web search couldn’t be completed right now. Please try again.",
  "feedback.searchNoResults.body":
    "No matching results were found for this search query. Try broader terms or fewer exact-match filters.",
  "feedback.searchQueryMissing.body": "No search query was sent. Include a question to search.",
  "feedback.searchQueryLimit.body":
    "Search didn’t run: {count} queries were sent, and the limit is {max}. Combine related questions and try again.",
  "feedback.searchTimeout.body": "Google Search didn’t respond in time. Try again.",
  "feedback.searchOutputLimit.body":
    "This search query was too broad and hit the response length limit before finishing. Split it into narrower queries and try again.",
  "feedback.searchUpstreamFailed.body":
    "Google Search returned a temporary service failure for this query. Try again.",
  "feedback.searchIncomplete.body":
    "Google Search stopped before finishing this query. Try again or split it into a shorter query.",
  "feedback.searchToolFailed.body":
    "Google Search couldn’t retrieve results for this query. Try rephrasing or narrowing it.",
  "feedback.searchCancelled.body": "This search query was cancelled before it finished.",
  "feedback.placesFailed.body":
    "Google Maps couldn’t complete this place search. Please try again.",
  "feedback.component.title": "Agent setup required",
  "feedback.component.body":
    "This agent isn’t ready yet. Check Agents & updates in Settings and try again.",
  "feedback.modelAccess.title": "Model access denied",
  "feedback.modelAccess.body":
    "The active provider rejected this model or request (403). Switch to another model (such as Gemini 4 Hydrogen or Argon) or check your access settings.",
  "feedback.modelAccess.bodySwitch":
    "Your active access source rejected this model or request (403). Switch to another model (such as Gemini 4 Hydrogen or Argon) or change your Google access order in Settings.",
  "feedback.modelUnavailable.title": "Model unavailable",
  "feedback.modelUnavailable.body":
    "The selected model is unavailable in the current Zundra runtime. Check Agents & updates in Settings.",
  "feedback.busy.title": "Task in progress",
  "feedback.busy.body": "Wait for the current response to finish, or stop it before continuing.",
  "feedback.stopped.title": "Response stopped",
  "feedback.stopped.body": "Stopped before completion. You can retry or continue anytime.",
  "feedback.changed.title": "Conversation updated",
  "feedback.changed.body": "This conversation was updated. Refresh and try again.",
  "feedback.scheduleParse.title": "Couldn’t read schedule time",
  "feedback.scheduleParse.body":
    "Include when to run the task — for example “in 15m check tests”, “every 30m run lint”, or “1分钟后和我说你好”.",
  "feedback.general.title": "Couldn’t complete this request",
  "feedback.general.body": "Try again, or switch models if this keeps happening.",
  "local.damagedFile": "Some saved data couldn’t be read. It is kept here: {path}",
  "local.feedback.diskFull": "The disk is full. Free up space and try again.",
  "local.feedback.notWritable":
    "Zundra can’t write to its own folder. Check the folder’s permissions and try again.",
  "local.feedback.handoff":
    "This chat is too long to continue with this agent. Start a new chat with a summary of what matters.",
};
