import { byLanguage, words } from "./by-language.ts";

/** Samples of what is typed into a field: the same in every language. */
const samples = words(`
  ui.9d488ff37c15 ui.87fd247fb4b7 ui.30f02e5cee1c
  ui.5daa99d70705 ui.30dde54be299 ui.6b620573ab70
  schedule.cronPlaceholder mcp.webTargetPlaceholder
`);

const browserLabels = `
  browser.addressPlaceholder browser.newTab browser.muteTab browser.unmuteTab browser.askZundra
  browser.findInPage browser.findPlaceholder browser.findPrev browser.findNext
  browser.zoomIn browser.zoomOut browser.zoomReset
  browser.ctx.openLinkNewTab browser.ctx.copyLink browser.ctx.openExternal browser.ctx.copyImage
  browser.ctx.copyImageAddress browser.ctx.saveImage browser.ctx.askZundraSelection
  browser.ctx.searchGoogle browser.ctx.quotePage browser.ctx.copyPageUrl
`;
const memoryNotes = `
  assistants.memorySharedScope assistants.memorySharedTooltip assistants.im.nothingToRemember
`;
const assistantLines = `
  assistants.newSubtitle assistants.capAlwaysOn assistants.capMemory assistants.capWorkspace
  assistants.capChannels ${memoryNotes}
`;

/** Texts that these catalogues keep in English. */
const keptInEnglish = byLanguage({
  "gu ha he hi hr hu id it ja kk km kn ko lo ml": words(`${browserLabels} ${assistantLines}`),
  "sl sr sv sw ta te th tr uk ur uz vi yo zh-Hans zh-Hant": words(
    `${browserLabels} ${assistantLines} assistants.inboxCopyFailed`,
  ),
  nb: words(assistantLines),
  ne: words(
    `${browserLabels} browser.fitWidth browser.fitWidthHint assistants.inboxCopyFailed
     integrations.unverified`,
  ),
  si: words(memoryNotes),
});

export function staysEnglish(language: string, key: string): boolean {
  return samples.has(key) || keptInEnglish.get(language)?.has(key) === true;
}

/**
 * Translations that break a rule of writing knowingly: a loanword, an ordinal, an abbreviation, an old
 * habit. Only their placeholders and line breaks are checked.
 */
const accepted = byLanguage({
  af: words(`
    appUpdate.interface schedule.delayMinutes schedule.intervalMinutes ui.5daa99d70705
  `),
  am: words("shell.offlineLocalPrivacyTooltip tools.builtInBrowser"),
  az: words("mates.gmailAllowSend"),
  bn: words(`
    computer.openSystemSettings feedback.modelAccess.body feedback.modelAccess.bodySwitch
    general.creditsDepletedTotal mates.gmailAllowSend mates.gmailAllowCalendar
    settings.browserUse settings.computerUse shell.offlineLocalPrivacyTooltip
  `),
  da: words(`
    schedule.delayMinutes schedule.intervalMinutes schedule.triggeredAt schedule.finishedAt
  `),
  de: words(`
    schedule.cadenceEvery15m schedule.cadenceEvery30m schedule.delayMinutes
    schedule.intervalMinutes schedule.onceIn15m schedule.onceIn30m
  `),
  "el lo": words("ui.3a6e416aaf68"),
  fa: words("feedback.modelAccess.body feedback.modelAccess.bodySwitch"),
  fr: words("plugins.bundle.appleXcode.desc"),
  hi: words("shell.offlineLocalPrivacyTooltip"),
  hr: words("usage.inYear ui.438cf18e9838"),
  hu: words("tools.zundra.matesCloudDesc"),
  ja: words("settings.computerUse share.turnsSelected"),
  km: words("customizations.hooks tools.zundra.matesCloudDesc ui.3a6e416aaf68"),
  mr: words("tools.builtInBrowser ui.5928e1ab356e"),
  my: words(`
    canvas.changes.root canvas.tab.artifacts shell.offlineLocalPrivacyTooltip tools.terminal
    ui.5928e1ab356e ui.5bf31897b59c
  `),
  ne: words("branch.worktree"),
  si: words(`
    computer.accessibilityTitle computer.screenRecordingTitle
    ui.3a6e416aaf68 ui.5928e1ab356e ui.ca8e826d9c2e
  `),
  sr: words("mates.field.appId mates.field.appSecret usage.inYear"),
  "ta th": words("queue.interruptAndSend"),
  ur: words("shell.offlineLocalPrivacyTooltip"),
});

export function isAccepted(language: string, key: string): boolean {
  // What stands between the items of a list is the language's own, with or without a space.
  return key === "peer.separator" || accepted.get(language)?.has(key) === true;
}
