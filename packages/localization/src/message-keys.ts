/**
 * What stays fixed in the English texts, because every translation and every caller relies on it:
 * the keys of each family, a `*` behind a counted text, and the placeholders in the order in which
 * they appear. Keys that begin with `local.` are not among them: those texts are free to change, and
 * every translation with them.
 */
export const messageKeys = `
about: tagline version{version} agents agentsValue engine engineValue{version} models modelsValue
  storage storageValue platform platformValue runtime legal downloadTitle downloadDesc
  downloadAction website terms privacy notices support
account: connectedAccountsTitle googleWorkspaceDesc
accountConnect: action loginFailed retry checking downloading{percent} verifying openingBrowser
  browser optionalDownload{size} zundraAccess cloudReady agentsNote codexDescription
  claudeDescription
activity: originalReadRequest{start}{end} batchTasks{count} executedBetween{start}{end}
  readFullFile{count} readSnapshotNote toolResultUnavailableTitle toolResultUnavailable
  toolResultDeclined toolResultInterrupted output outputLines*{count} resultRows{count}
  resultTable moreRows{count} noRows pending command wrapCommand wrapOutput expandCommand
  collapseCommand input filesChanged*{count} tool webSearch plan compacted compactedBody agent
  reviewStarted reviewDone exitCode{code} itemsCount*{count} matchesCount*{count} emptyDirectory
  noMatches file linesRange{start}{end} toolOutputStep{step} mediaToolDefinitions
  mediaToolDefinitionsFailed mediaToolDefinitionsDeclined imageCodex imageGoogle
  imageZundraCredits imageGoogleAccount imageProviderOpenAI imageProviderGoogle imageOutput
  imageViewOutput imageOriginal imageReference imageReferences imagePrompt
agent: claudeName claudeSignIn codexSignIn menuTitle menuHeading authHeading tooltip authLogin
  authApiKey authConnected authCustomKey authCredits authAddKey authLoginShort authApiKeyShort
  zundraDesc codexDesc codexLoginDesc codexApiKeyDesc claudeDesc claudeLoginDesc claudeApiKeyDesc
  zundraLoginDesc zundraApiKeyDesc unavailableBadge unavailable{agent} zundraBilling codexBilling
  claudeBilling claudePermissions zundraPermissions zundraSdkPermissions transport.sdk
  transport.cli zundraApproval handoff*{count} handoffDetail
agentManagement: title intro synthetic check checking refreshing tools apps appsNote components
  componentsNote unavailable loadError emptyApps update official install included newVersion
  upToDate notInstalled checkVersion version{version} release{version} open restart running closed
  unknownState appUnavailable working stop stopping updateTitle{name} officialTitle{name}
  componentTitle{name} updateBody officialBody componentBody installedVersion newVersionLabel
  channel source.homebrew source.npm source.native source.desktop source.bundled source.unknown
  versionUnknown updateSteps stepActivity stepPause stepInstall stepCheck compatibility
  confirmUpdate{name} confirmOfficial cancel done restartTitle{name} openTitle{name} restartBody
  restartNote openBody confirmRestart{name} confirmOpen{name} stage.checking
  stage.requesting-close stage.waiting-for-close stage.opening stage.complete status.checking
  status.updating status.verifying status.updated status.up-to-date status.opened status.failed
  status.cancelled status.blocked status.needs-attention status.ready error.network
  error.permission error.busy error.changed error.general
agentTasks: controls title description empty queuedMessages{count} message messagePlaceholder stop
  historyUnavailable
app: name
appearance: homeSection dailyVignette dailyVignetteDesc
appUpdate: title description interface preview previewDescription notAvailable uiReady applyTip
  restartTip refresh uiRolledBack uiFailed unavailable idle checking downloading ready failed
  blocked openStore restart check automatic automaticDescription webAutomaticDesc webReadyDesc
artifact: otherPages updatedUnseen readSnapshot changeSnapshot latestUnavailable projects
  project.preview project.files project.filesShort project.start project.stop project.restart
  project.folder project.stopped project.starting project.running project.stopping project.failed
  project.unavailable project.mode.vite project.mode.static project.mode.build project.hint.vite
  project.hint.static project.hint.build project.dependencies project.checkAgain
  project.error.start project.error.stop project.error.exit
assistants: restoreFailed title new newSubtitle capAlwaysOn capMemory capWorkspace capChannels
  settings openInNewWindow messagePlaceholder{name} chiefOfStaff defaultSubtitle cloudRequired
  cloudRequiredDescription addCredits configureKey tone tone.direct tone.warm tone.professional
  tone.candid dutyAndMemory tasksTitle memoryTitle{count} noDuties deleteDuty
  playbookMemory{count} forgetMemory memorySharedScope memorySharedTooltip noMemories
  memoryLoadFailed memoryChangeFailed clearConversation clearKeepsMemory defaultBudget
  inboxClaimTitle inboxClaimDescription inboxHandle inboxClaim inboxTaken inboxClaimFailed
  inboxCopied inboxCopyFailed inboxLoading approvalUnavailable approvalChanged actionCompleted
  actionCanceled reviewEmail reviewCalendar reviewFiles reviewAction actionNoLongerPending
  editDraft approveExecute actionUnavailable actionField.recipient actionField.subject
  actionField.body actionField.text actionField.title actionField.path actionField.start
  actionField.end im.online im.activeDuties{count} im.waitingDecision im.typing
  im.checkingCalendar im.searchingWeb im.reviewingProjects im.workingOnRequest im.today
  im.yesterday im.you im.reply im.replyTo{name} im.quoteSelection im.cancelReply im.react im.star
  im.unstar im.pin im.unpin im.pinned im.remember im.remembered im.nothingToRemember
  im.rememberFailed im.continueInChat im.viewSteps im.hideSteps im.activitySummary{count}
  im.activitySummaryOne im.resend im.sendFailed im.queued im.sending im.cancelQueued im.searchChat
  im.searchPlaceholder im.searchFilterAll im.searchFilterStarred im.searchFilterMedia
  im.searchNoMatches im.infoTitle im.infoOverview im.infoStarred im.infoMedia im.infoNoStarred
  im.infoNoMedia im.editProfile im.scrollToLatest im.newMessages im.attachMenu im.attachProject
  im.createReminder im.reminderStarter im.briefingTag im.swipeToReply
billing: plans subscription planBenefits credits accountActions creditDetails storageDetails
  storageExtra usedOfTotal{total} manageBilling welcome addon storageBalance{used}{quota}
  remainingOfTotal{remaining}{total} includedStorage additionalStorage currentPlan
  availableCredits remainingGranted planStorage{plan} freePlanStorage storageExtrasHint
  storageTitle upgrade addCredits inferenceSource creditSourceDescription storageAddonNote monthly
  yearly monthlyCredits{credits} cloudStorage{storage} creditRefresh creditsNeverExpire
  creditPack{count} planAllowance{storage}{credits} creditUnitPrice{price} perYear perMonth
  choosePlan buyCredits unavailable freeAllowance monthlyReset independentCredits
  manageDescription manage
branch: detached{commit} tooltip{branch} menuTitle worktree createWorktree
  createWorktreeDesc{branch} newBranch create error.folder error.branch error.busy error.conflict
  error.worktree error.failed
bridge: runningOn{device} syncFailed syncTruncated{count}{size} conflictBody keepLocal useCloud
  offlineSnapshotHint subscriptionOfflineBanner openSettings folderPermissionRequired
  reauthorizeFolder{name} browserFilesOnly platformGoogle useReplica{device} replicaSyncRequired
  replicaReady replicaMenuTitle replicaOnline replicaSnapshot pullFromReplica{device}
  pulledReplica{count}{device}
browser: finishOnDevice{device} handoverUnavailable meshIntro meshDevices meshOnline meshOffline
  meshEmpty meshSetup meshHandover back forward reload stop opening address addressPlaceholder
  newTab muteTab unmuteTab askZundra findInPage findPlaceholder findPrev findNext zoomIn zoomOut
  zoomReset fitWidth fitWidthHint ctx.openLinkNewTab ctx.copyLink ctx.openExternal ctx.copyImage
  ctx.copyImageAddress ctx.saveImage ctx.askZundraSelection ctx.searchGoogle{query} ctx.quotePage
  ctx.copyPageUrl page shield shield.tooltipActive shield.tooltipBlocked*{count}
  shield.tooltipSiteOff{host} shield.tooltipOff shield.statusActive shield.statusYoutubeSafe
  shield.statusYoutubeStrict shield.statusSiteOff shield.statusOff shield.protectSite{host}
  shield.globalToggle shield.youtubeStrict shield.youtubeStrictHint accounts privacy adProtection
  accountsDescription accountReuse accountControl popularAccounts signIn signedIn signedOut
  checkingAccount checkLogin manageAccount manageAccountNamed{site} morePlatforms
  signOutConfirm{site} siteSaved signInAccount{site} openAccount{site} siteActions{site}
  clearSiteConfirm{site} otherSites savedDataNote anotherSite options settingsDescription
  settingsAction siteSessions siteSessionsDescription prelogin preloginDescription siteAddress
  openSite cookiesStored clearSite noSiteSessions clearAll clearAllConfirm confirmClear
  shieldTitle shieldDescription youtubeMode youtubeDescription exemptSites addSite
  removeException{host} safetyTitle downloadPolicy downloadPolicyDescription humanPolicy
  humanPolicyDescription privacyPolicy privacyPolicyDescription desktopRequired
  settingsUnavailable settingsFailed invalidSite loginRequired{host} verificationRequired
  paymentRequired userControl approvalRequired useCanvas{host} showCanvas payInCanvas continue
  approveAction finishVerification handoverFailed resumed{host} canceled historicalHandover
  agentOperating takeControl clipboardRequest downloads openExternal offlineTitle
  offlineDescription{device}{lastSeen} queueWake queuedWake{device} openWeb queueCanceled
  completedWake lastSeenUnknown bridgeTab bridgeTitle bridgeIntro bridgeBenefitReuse
  bridgeBenefitControl bridgeConnected bridgeDetected bridgePaused bridgeNotInstalled
  bridgeConnect bridgeDisconnect bridgeEnable bridgeEnableDesc bridgePairedDesc{version}
  bridgeDetectedDesc{version} bridgeInstallDesc bridgeDownload bridgeInstallGuide bridgeStep1
  bridgeStep2 bridgeStep3 bridgeActiveTabs bridgeFocusTab bridgeStopTab bridgeDesktopTitle
  bridgeDesktopNote bridgeExemptNote useBrowserTab{host} showBrowserTab payInBrowserTab builtinTab
  extensionTab extensionSectionTitle targetTitle targetLabel targetBuiltin targetBuiltinShort
  targetBuiltinDesc targetExtension targetExtensionShort targetExtensionDesc desktopExtSignInHint
  desktopExtConnectedDesc{name} desktopExtOfflineDesc desktopExtStep1 desktopExtStep3
  extensionSavedNotice
canvas: title open preview diff code close closeTab{title} closeTabShort allArtifacts
  group.sideChats group.schedules group.previews group.documents group.media filesCount*{count}
  tab.artifacts tab.changes changes.all changes.latest changes.root changes.emptyLatest expand
  restoreSplit restoreSplitHint resize more copySource copyDiff files reference{title}
  workspaceFiles expandUnchanged*{count} previous next previousArtifact nextArtifact
  scrollFilesLeft scrollFilesRight viewMode viewport.desktop viewport.tablet viewport.mobile
  refresh zoomIn zoomOut zoomReset zoomFit quote quoteRange{range} quoteTooltip sortHint download
  downloadDiagramSource loading renderError fileMissing filePermission fileUnsupported fileFailed
  folderEmpty folderUnavailable folderTruncated backToFolder kind.directory linkUnavailable
  filterRows rowsCount{count}{cols} reader readerView webUnavailable webUnavailableHint
  shareSource shareArtifact openBrowser liveServer openInCanvas slideCounter{current}{total}
  prevSlide nextSlide speakerNotes sheetsCount*{count} slidesCount*{count} kind.html kind.svg
  kind.mermaid kind.markdown kind.csv kind.json kind.xlsx kind.docx kind.pptx kind.slides kind.pdf
  kind.audio kind.video kind.image kind.code kind.diff kind.web kind.side-question kind.schedule
chat: untitled branchTitle{title} copyTitle{title} conversation actions working needsInput
chatMenu: openWindow showInFinder markUnread markRead rename duplicate branch branchDesc compact
  compactDesc review reviewDesc reviewShort archive unarchive delete more
cloudConflict: saved{count} preview copy copySaved{path} conversation project prompt
common: delete yes no cancel close save copy copied refresh send enable disable install uninstall
  edit remove connect reconnect manage dismiss optional previewOnly retry
composer: previewAttachment{name} queue steerNow imagePrompt label attach removeAttachment{name}
  send stop steer model permissionTooltip contextUsage{used}{left} contextTokens{used}{total}
  addKey manageGeminiAccess noGeminiSource creditsDepleted add addContext attachFiles attachFolder
  addFolder workflows removeWorkflow{name} modeReviewLabel dropHint commands files slashNewDesc
  slashImageDesc slashAttachDesc disclaimer googleOnlyZundra{plan}{agent} useApiOrCredits
  signInCodex signInClaude googleUsesBackup{agent}{source} manageAccessShort addGeminiAccess
computer: settingsIntro enableLabel enableDesc pillWindow pillPassword pillTakeover
  permissionsTitle accessibilityTitle accessibilityDesc screenRecordingTitle screenRecordingDesc
  permissionGranted grantAccess openSystemSettings blockedAppsTitle resetBlockedApps
  builtInProtectedTitle builtInProtectedDesc alwaysProtected blockedAppPlaceholder addBlockedApp
  addAppAction searchAppsPlaceholder openNowSection installedAppsSection chooseFromApplications
  noMatchingApps removeBlockedApp{app} statusFailed settingsFailed webTitle desktopAppOnly webDesc
  getDesktopApp permissionHandover{app} passwordHandover{app} userTakeover{app} handoverTitle{app}
  finishPermissionFirst finishPasswordFirst handoverFailed resumed{app} canceled{app}
connectors: description channelDescription assistantRequired setup
customizations: selected use default title description kind agents rules hooks agentsDescription
  rulesDescription hooksDescription agentScope toolRules toolRulesScope scope new edit empty name
  save delete nextTurn
deleteChat: title body{title} confirm
deleteProject: action title{name} body*{count} empty changed busy draft incomplete
devices: intro thisDevice computer phone tablet mobile browser generic inUse lastSeen{time}
  lastSeenUnknown statusUnknown loadFailed stale empty emptyDesc previous other previousDesc
  sessions*{count} installations*{count}
dialog: attach chooseFolder chooseMarketplace chooseSkill
drafts: unconfirmed menu title description loading empty newChat attachmentsOnly saveFailed
  loadFailed syncFailed syncLimit attachmentsUnavailable attachmentMissing
effort: label auto autoDesc autoTooltip low lowDesc medium mediumDesc high highDesc none noneDesc
  minimal minimalDesc xhigh xhighDesc max maxDesc ultra ultraDesc
environment: menuTitle local localDesc
error: engineCleanup interfaceBody interfaceTitle interfaceRetry interfaceDetails keyRequired
  keyToSend creditsExhausted creditsExhaustedApiOnly enterKey recoveryStart recoveryExited
  recoveryUnavailable daemonTimeout daemonIncomplete restoreIncomplete unknownIntegration
  externalIntegration claudeOwned integrationPaused linkBlocked insecureSignIn unknownAction
  engineMissing engineMismatch engineStopped engineExited engineNotRunning engineTimeout
  engineVersionData engineMigration chooseModel unsupportedModel unsupportedEffort permissionMode
  scopeKind folderMissing stopBeforeSettings stopBeforeArchive stopBeforeDelete chatBusy
  emptyMessage messageTooLong notRunning waitForTurn attachmentTooLarge attachmentScope
  invalidPath outsideScope imageUnavailable imageMissing requestExpired chatNotFound historyFormat
  historyUnreadable stopBeforeTools mcpName mcpTarget mcpHttps mcpArgs mcpUnknown
  marketplaceSource pluginUnknown pluginNotInstalled skillUnknown skillFolder skillExists
  gitFolder gitBranch gitBusy
execution: default defaultDesc plan planDesc planShort planApprove planImplement planExit
  planReadyNote permissions
export: title menu description format attachments folderReference choose saving saved failed
feedback: credits.title credits.body credits.bodyApiOnly credits.bodySwitch toolCredits.body
  toolCreditsImage.body key.title key.body apiKeyInvalid.title apiKeyInvalid.body
  apiKeyInvalid.bodyApiOnly apiKeyInvalid.bodySwitch subscriptionQuota.title
  subscriptionQuota.body subscriptionQuota.bodyReset{reset} subscriptionQuota.bodySwitch
  subscriptionQuota.bodyResetSwitch{reset} apiKeyQuota.title apiKeyQuota.body
  apiKeyQuota.bodyReset{reset} apiKeyQuota.bodyApiOnly apiKeyQuota.bodyResetApiOnly{reset}
  apiKeyQuota.bodySwitch apiKeyQuota.bodyResetSwitch{reset} creditsQuota.body
  creditsQuota.bodyApiOnly creditsQuota.bodySwitch googleAuth.title googleAuth.body
  googleAuth.bodySwitch quota.title quota.body account.title account.body agentAccount.body
  action.addApiKey action.updateApiKey action.connectGoogleAi action.reconnectGoogleAi
  action.zundraCredits action.switchSource action.manageAccess action.agentAccounts network.title
  responseStream.title responseStream.body network.body file.title file.body readMissing.title
  readMissing.body editConflict.title editConflict.body readFailed.body permission.title
  permission.body scope.title scope.body webBlocked.title webBlocked.body webMissing.title
  webMissing.body webLimited.title webLimited.body webFormat.title webFormat.body webNetwork.title
  webNetwork.body webFailed.title webFailed.body searchFailed.body searchNoResults.body
  searchQueryMissing.body searchQueryLimit.body{count}{max} searchTimeout.body
  searchOutputLimit.body searchUpstreamFailed.body searchIncomplete.body searchToolFailed.body
  searchCancelled.body placesFailed.body component.title component.body modelAccess.title
  modelAccess.body modelAccess.bodySwitch modelUnavailable.title modelUnavailable.body busy.title
  busy.body stopped.title stopped.body changed.title changed.body scheduleParse.title
  scheduleParse.body general.title general.body
general: useThisMac useThisComputer language languageDesc languageSystem languageLoadFailed
  devicesTitle devicesNote deviceOnline deviceOffline deviceGoogleAi deviceFolders*{count}
  deviceFolderSingle devicesEmpty devicesEmptyDesc intro accessTitle billingOrder accountTitle
  signOut zundraCreditsTitle active fallbackBadge makeActive priorityRank{rank}{source}
  moveToFirst topPriority expandDetails collapseDetails standby expired depleted connecting
  preparingRuntime googlePreparingPercent{percent} googlePreparingVerify googleBrowserSignInNote
  googleSubscription googleAccountLabel googleConnectDescription googlePlanNote googleAgentScope
  connectGoogle connectInDesktop signInOnDesktop googleDesktopSyncNote googleWebSignInNote
  googleOfflineNote googleConnectedViaDesktop openDesktop openZundraDesktop disconnect viewUsage
  hideUsage refresh refreshUsage googleUsage usageUpdated{time} usageLoading usageResets{date}
  usageResetsToday{time} usageResetsTomorrow{time} remainingSuffix leftSuffix
  percentRemaining{percent} amountRemaining{amount} usageUnavailable notEnabled creditsUnavailable
  creditsBackupDesc{remaining}{total} creditsTotalSummary{remaining} creditsDepletedDesc
  creditsDepletedTotal{total} welcomeCreditsTitle subscriptionCreditsTitle addonCreditsTitle
  creditsActiveDesc{remaining}{total} creditsStandbyDesc creditsRemaining{remaining}
  creditsExpires{date} creditsResets{date} creditsNeverExpires keyTitle keyConnected keyBackupDesc
  keyPaused keyPausedWhenGoogleActive keyLoading keyUnreadable keyMissing keyPriorityBadge
  keyPausedBadge keyToggleLabel keyBackupToggle connected notConnected keyLabel savedKeyTitle
  savedKeyStored addKey manageKey replaceKey replaceKeyAction replaceKeyLabel keyPlaceholder
  newKeyPlaceholder keyAddHint keyReplaceHint showKey hideKey clearInput saveKey updateKey
  keyChecking keySaved keyUpdated keyRemoved keyRemoveFailed keyRejected keyCheckUnavailable
  keySaveFailed getKey removeKey removeKeyShort removeKeyPrompt removingKey storage theme
  themeDesc themeSystem themeLight themeDark historyTitle archived archivedDesc viewArchived
goal: title iteration{current} pass{current} running paused completed failed stopped pause resume
  stop dismiss completedInline
history: previous choose copy copyFailed
integrations: intro externalTitle externalNote engineNote checkUpdates checking
  releaseVerified{name}{version} releaseUnverified{name}{version} releaseError{name} noChanges
  codexTitle claudeTitle codexApp codexAppDesc codexCli codexCliDesc claudeCli claudeCliDesc
  claudeApp claudeAppDesc openApp restartApp restartDialogTitle{name} restartDialogBody{name}
  restartedNotice{name} openedNotice{name} connect{name} notInstalled noDetectedApps
  version{version} appVersion{version}{app}{build} verified limited unverified versionUnknown
  blockedActive blocked external managedByOrg restoreAll restoreNote cliTitle cliDesc cliModel
  copyLaunch{name} cliConnectFirst{name} codexLaunchNote claudeLaunchNote cliKeepOpen copyFailed
  webIntro
markdown: alert.note alert.tip alert.important alert.warning alert.caution footnotes footnoteBack
mates: settingsIntro sectionReach sectionApps sectionCalendar singleMateHint sharedChannelsHint
  channelsEntry channelsShort setupAlertsEntry inboxDesc claimInboxTrigger sendEmail saveContact
  contactSaved gmailTitle gmailDesc messagingTitle messagingDesc hint.telegram hint.feishu
  hint.slack hint.discord portal.telegram portal.feishu portal.slack portal.discord field.botToken
  field.signingSecret field.teamId field.publicKey field.appId field.appSecret field.encryptKey
  field.verificationToken pairButton pairCodeReady{code} pairHint pairStepTitle pairStepDesc{app}
  pairRefresh connectedOk verifyFailed alertsTitle alertsDesc chatMonitorsHint
  alertsActiveCount{count} addAlertHeading source.gmail_history_id source.webpage_selector_hash
  source.github_events_etag source.rss_atom_cursor source.webhook source.http_json_diff
  source.email fieldPageUrl fieldRepo fieldRepoPlaceholder fieldRssUrl fieldJsonUrl
  fieldNotifyWhen notifyPlaceholderGmail notifyPlaceholderWeb notifyPlaceholderGithub
  gmailAllowSend gmailAllowCalendar gmailConsentReady enableGmail enableAlert enableWebhook
  alertEnabled webhookReady{id}{token} recentChecksToggle noChecksYet
  unchangedChecksSummary{count} checkStageFiltered checkStageTriggered checkStageChecked
  calendarTitle calendarDesc calendarAppApple calendarAppGoogle calendarAppOutlook
  calendarSubscribe calendarOpen calendarCopy calendarCopied calendarReset calendarResetConfirm
mcp: intro connectorsTitle connectorsNote badge.googleOfficial badge.browserQa badge.designToCode
  badge.codeAndPrs connector.chromeDevtools connector.chromeDevtoolsDesc connector.playwright
  connector.playwrightDesc connector.github connector.githubDesc connector.context7
  connector.context7Desc connector.figma connector.figmaDesc connector.firebase
  connector.firebaseDesc connector.geminiDocs connector.geminiDocsDesc connector.notion
  connector.notionDesc connector.supabase connector.supabaseDesc connector.linear
  connector.linearDesc connector.stripe connector.stripeDesc connector.memory connector.memoryDesc
  title editTitle body name namePlaceholder target targetPlaceholder args argsHint env envHint
  envKeepHint{keys} headers headersHint headersKeepHint{keys} add save envInvalid headersInvalid
  webBody webTarget webTargetPlaceholder
media: audio video unavailable play pause expand localAudio localVideo seek volume mute unmute
  loop exitFullscreen fullscreenUnavailable audioSource comments{count} speed openVideo
  openOriginal openOn{platform} embedUnavailable embedLoading embedRetry embedWebOnly
  embedTimestamps jumpToTimestamp{time} embedComments{count} sourceCodex sourceGoogle reveal
  actualPixels
mentions: files browseFiles rules conversations browseChats recent matches folderHint searching
  noMatches refine
menu: about settings services hide hideOthers showAll quit file newChat newWindow closeWindow edit
  undo redo cut copy paste pasteAndMatchStyle delete selectAll view reload forceReload devTools
  actualSize zoomIn zoomOut fullScreen window minimize zoom resetLayout front help getKey
mobile: thinkingMax plan goal review compact thinking openDrawer canvas project mention camera
  photos files chats offlineProjects thinkingMed prompt dictate stopDictation dictationUnavailable
  connectSource startVoice cancelVoice endVoice
model: pro.desc flash.desc reasoning default menuTitle
models: intro chatTitle flashDesc proDesc descriptionHydrogen descriptionNeon descriptionCarbon
  descriptionArgon tokensNote catalogFallback sdkRequired discoveredTitle discoveredNote
  pendingVerification sourceLive sourceCatalog refreshModels setDefault contextTokens{size}
  configurableThinking codexTitle agentsTitle agentsNote agentAccountsTitle agentAccountsNote
  claudeAccountFound claudeAccountMissing claudeNotInstalled claudeUnverified{version}
  codexNotInstalled setUp readyBadge codexName codexFound codexInferenceFound codexInferenceNote
  codexMissing connectCodexAccount connectCodexAccountDesc connectClaudeAccount
  connectClaudeAccountDesc signIn refreshStatus imageTitle imageProvider imageProviderDesc
  imagePriorityTitle primary fallback codexProviderName geminiProviderName codexProviderDesc
  geminiProviderDesc geminiSingleDesc dragToReorder addCodexProvider addGeminiProvider moveUp
  moveDown removeProvider geminiImageModel geminiImageModelDesc preferCodex preferGemini codexOnly
  geminiOnly billing billingSingle capabilitiesTitle search searchDesc links linksDesc images
  imagesDesc charts chartsDesc zundraTitle zundraEngine zundraSdk zundraCli zundraSdkDesc
  zundraCliDesc zundraNote providerOpenai providerAnthropic selectionUnavailable noAccess
  noAccessDesc enableGeminiForAgent googleSubscriptionZundraOnly providerGoogle cloudAgentReady
  webZundraDesc webCodexCloudDesc webClaudeCloudDesc webCodexSharedFrom{device}
  webClaudeSharedFrom{device} webAgentsNote
notice: signInBrowser codexSignInBrowser integrationsRestored
notifications: completed.title completed.body completed.filesOne{file} completed.filesMany{count}
  completed.filesBodyOne{file} completed.filesBodyMany{files} completed.imagesOne
  completed.imagesMany{count} completed.imagesBody completed.searches*{count} failed.title
  failed.body failed.withReason{reason} approval.title approval.body approval.command
  approval.commandPreview{command} approval.files approval.fileSingle{file}
  approval.filePair{first}{second} approval.fileMany{first}{second}{count} approval.permissions
  approval.toolPreview{tool} question.title question.subtitle question.countSubtitle{count}
  question.body question.count{count} waiting.title waiting.body test.title test.body title intro
  thisDevice deviceEnable deviceEnabled deviceDenied toggle delivery when background always events
  completed failed approval question options sound previews previewsDescription status.preview
  status.unsupported status.failed sendTest openSettings test.accepted test.unconfirmed
  test.failed customize
operation: chart dashboard image viewImage viewImageRunning viewImageFailed viewImageAction video
  audio slides search link discover resource skill delegate write read readSkill browse find
  notebook plan status question running.question schedule database git debug tool command
  resultShared unknown
peer: separator approvedAction declinedAction status.queued_for_tool_boundary status.wake_queued
  status.started status.noted status.completed status.timed_out status.deadlock_cycle_detected
  consentTitle consentBody projectScope chatScope decline allow allowed declined answerFailed
  received{title} openChat activity.list_peer_sessions activity.read_peer_chat
  activity.send_message_to_chat activity.wait_for_chats
permission: menuTitle ask askDesc edit editDesc full fullDesc confirmTitle confirmBody
  confirmAction askShort editShort
places: results mapFor{name} showOnMap{name} openPlace{name} webOnly noResults openSource loading
  unavailable retry
plugins: intro customMarketplacesTitle customMarketplacesNote badge.googleCloud badge.googleMobile
  badge.appleXcode badge.webAndDesign badge.securityAndEng installedBadge removeMarketplace
  bundle.chromeDevtools.title bundle.chromeDevtools.desc bundle.chromeDevtools.includes
  bundle.firebase.title bundle.firebase.desc bundle.firebase.includes bundle.geminiApi.title
  bundle.geminiApi.desc bundle.geminiApi.includes bundle.googleWorkspace.title
  bundle.googleWorkspace.desc bundle.googleWorkspace.includes bundle.gcpData.title
  bundle.gcpData.desc bundle.gcpData.includes bundle.flutterAndroid.title
  bundle.flutterAndroid.desc bundle.flutterAndroid.includes bundle.appleXcode.title
  bundle.appleXcode.desc bundle.appleXcode.includes bundle.frontendDesign.title
  bundle.frontendDesign.desc bundle.frontendDesign.includes bundle.vercelNextjs.title
  bundle.vercelNextjs.desc bundle.vercelNextjs.includes bundle.remotionVideo.title
  bundle.remotionVideo.desc bundle.remotionVideo.includes bundle.webDataviz.title
  bundle.webDataviz.desc bundle.webDataviz.includes bundle.securitySuperpowers.title
  bundle.securitySuperpowers.desc bundle.securitySuperpowers.includes bundle.financeResearch.title
  bundle.financeResearch.desc bundle.financeResearch.includes bundle.notionWorkspace.title
  bundle.notionWorkspace.desc bundle.notionWorkspace.includes bundle.supabasePostgres.title
  bundle.supabasePostgres.desc bundle.supabasePostgres.includes bundle.scienceBiotech.title
  bundle.scienceBiotech.desc bundle.scienceBiotech.includes connectorsTitle connectorsNote
  connector.github connector.githubDesc connector.postgres connector.postgresDesc
  connector.playwright connector.playwrightDesc connector.sqlite connector.sqliteDesc
  connector.filesystem connector.filesystemDesc connector.memory connector.memoryDesc
  marketplaceDialogTitle marketplaceDialogBody marketplaceUrl marketplaceUrlPlaceholder
  chooseFolder footerNote marketplaceWebDialogBody
question: singleChoice multipleChoice openResponse customAnswer selected skipped waiting
  optionsCount*{count} questionsCount*{count}
queue: savedPaused problem label hint compose collapse expand badge paused sending steer sendNow
  addToTurn interruptAndSend unavailable sendNowTooltip edit remove moveUp moveDown resume
  pauseDelivery pausedStatus pausedFailed pausedInterrupted pausedRestarted added
rename: title label
request: accessLabel commandLabel fileLabel behaviorLabel foldersLabel scopeLabel currentTask
  questionTitle otherAnswer answer multiSelect recommended stop skip back next send
  inputTitle{server} inputTitleFallback connector inputBody urlBody openSite decline submit choose
  permissionLabel approvalTitle approvalBody writeFile editFile readFile emptyFile fullDetails
  overwriteAllowed approvalNote deny allowOnce
restore: conflictTitle conflictBody busyWarning{title} statusClean statusMergeable statusConflict
  modifiedByChat{title} modifiedExternally smartAction smartDesc forceAction forceDesc noneAction
  noneDesc
runtime: cloudReady firstDownload{size} reuse size{size} downloading{percent}{downloaded}{total}
  verify preparing prepare prepareLogin required{components}{size} failed retry
schedule: title openSidebar closeSidebar openSidebarCount{count} closeSidebarCount{count} new
  updated pausedNotice resumedNotice deletedNotice queuedNotice startedNotice back
  missingInstruction invalidTiming moreOptions quickCreate intervalShort delayMinutes{count}
  intervalMinutes{count} customTime fromText alreadyScheduled{title} state.preparing runsWith
  lastRanWith taskRequest previewPrompt editPrompt redraft useWording preparing draftChanged
  previewError createdOriginal{title} promptOriginal.no-source promptOriginal.payment-required
  promptOriginal.unavailable promptOriginal.invalid-output promptOriginal.verbatim executionPrompt
  plannedTime triggeredAt triggeredTime{time} finishedAt lastRunLabel actionsFor{name} taskActions
  addName runAgain deleteTitle{name} everyInterval{duration} nextTime{time} earlierRuns{count}
  viewRun editorTimeNote{zone} created{title}{when} empty emptyChat inputPlaceholder add runNow
  retry pause resume delete deleteConfirm editSchedule nextRun{time} lastRun{time}
  createdShort{time} paused completedOnce ranCount{count} kindOnce kindRecurring specCadence
  specNext specModel specCreated taskName optional instructions cadenceInterval every in minutes
  onceTiming afterDelay onDate cronHint localTime viewResult openRunInChat resultUnavailable
  saveError storageError state.scheduled state.running state.queued state.paused state.completed
  state.failed state.interrupted state.missed cadenceLabel cadenceEvery15m cadenceEvery30m
  cadenceHourly cadenceEvery6h cadenceDaily cadenceWeekdays cadenceWeekly cadenceOnce cadenceCron
  onceIn15m onceIn30m onceIn1h onceIn3h onceAtTime timeLabel weekdayLabel cronPlaceholder dayMon
  dayTue dayWed dayThu dayFri daySat daySun
scope: menuTitle private privateDesc folder folderDesc folderFallback
search: title placeholder clear filters all actions quickActions chat chats message attachment
  project agent allAgents archived archivedShort local action.newChat action.newProject
  action.openArtifacts action.closeArtifacts action.showSidebar action.hideSidebar
  action.resetLayout action.settings action.usage action.exportChat action.shareChat
  action.switchToLight action.switchToDark results searching failed retry noResults
  resultUnavailable tryAnother topResult recent isArchived user assistant more count{count} scope
  places placeCount*{count} allPlaces{count} fewerPlaces providerGoogle queries queriesHint
  checkedLink queryCount*{count} sourcePages pageCount*{count} imageCount*{count}
  imageRecommendedCount*{count} repeatedResults{count} imageResults recommendedImages
  otherImages*{count} imageStats imageStatsFound imageStatsDownloaded imageStatsRecommended
  imageStatsUnavailable imageStatsDuplicates imageStatsLimited imageStatsCountLimited
  imageStatsSizeLimited imageStatsByteLimited imageDuplicatesHint
  imageDuplicatesDetail{urls}{files} imageVisualDuplicatesDetail{urls}{files}{visuals}
  imageCountLimitHint{count} imageRecoveryIncomplete imageFileLimitHint{size}
  imageBatchLimitHint{size} imageLegacyLimitHint imageNoRecommendations imageReviewIncomplete
  imageReviewUnavailable imageLowRelevance imageLowQuality imageConstraintMismatch imageWatermark
  imageSimilar imageUnreviewed imageAdditional noVerifiedImages noMatchingImages
  imageDownloadFailed imageReviewFailed imageSearchUnavailable managedSearchUnavailable
  requestRejected videoCount*{count} audioCount*{count} videoResults imageCandidates
  videoViews{count} audioResults noVerifiedVideos videoSourcesUnverified videoSearchIncomplete
  videoReviewIncomplete videoRanking assessingCandidates videoOtherCandidates noMatchingVideos
  noVerifiedAudio mediaResultsUnavailable mediaFailed mediaLinkFailed mediaLinkTimeout
  mediaLinkUnsupported mediaPlatformUnavailable videoAnalysis videoAnalysisUnavailable
  mediaPreview allSources{count} fewerSources summary incomplete{count} navigate open
settings: account accountDesc devices data dataDesc storageTitle storageLoadFailed
  storageUsage{used}{quota} storagePaused storageGrace{date} managePlan storageOffer{size}{price}
  addStorage storedFiles usage agents title general notifications models tools mcp skills plugins
  integrations about close browser sections dataManagement agentsModels connections extensions
  capabilities overview connectedApps channels toolsAndSkills browserUse computerUse
share: menu title titleArtifact descriptionChat descriptionArtifact loading loadFailed retry
  publishFailed errorAssetLimit errorTranscriptLimit errorFileChanged errorConcurrentUpdate
  errorSecretReview revokeFailed openFailed copyFailed emptyTurns modeLabel kind.chat
  kind.artifact turns turnsSelected{selected}{total} singleTurnSummary newerTurnsNotice*{count}
  includeLatest selectAll clearSelection turnFallback{index} sensitiveBadge files artifactPick
  noArtifacts originalAttachment interactiveBadge redactSecrets accessTitle allowForkToggle
  noForkBadge alreadyPublishedBadge passwordToggle passwordPlaceholder passwordKeepHint expiration
  expires.none expires.current{date} expires.oneDay expires.sevenDays expires.thirtyDays create
  creating update updating copy copied openLink unpublish readOnlyMeta published publishedChat
  publishedArtifact views*{count} protectedBadge done forkTitle forkDescription forkConfirm
  forkCreating forkUnavailable readOnly readOnlyConversation readOnlyArtifact continueInZundra
  switchToLight switchToDark
shell: newCloudProject newCloudProjectTitle newCloudProjectDesc newCloudProjectLabel uploadFolder
  createCloud openLocal connectGit projectTypeCloud projectTypeCloudDesc projectTypeLocal
  projectTypeLocalDesc projectTypeUpload projectTypeUploadDesc projectTypeGit projectTypeGitDesc
  gitRepository privateRepository gitUrl gitProjectDesc offlineHistory offlineHistoryNamed{device}
  offlineNewChat offlineNewChatNamed{device} offlineLocalPrivacyTooltip
  offlineLocalProjectHint{device} wakeQueued wakeQueueHint wakeQueueHintNamed{device}
  offlineActionUnavailable offlineActionUnavailableNamed{device} protectedCloudFolder
  createDedicatedFolder managedFolder largeFiles externalLinksSkipped{paths} saveAsProject
  cloudSync openLocally linkLocalClone folderSummary{files}{size} localCloneConsent useLocalOnly
  localPrivacy queueForWake createProject pending resizeSidebar account localWorkspace
  localWorkspaceDetail appearance appearanceIntro profile profileNote projects addProject
  selectProject noProject projectRequired newProjectChat renameProject editProject projectName
  archiveProject restoreProject addChatToProject{name} removeProject removeProjectDesc copyPath
  projectChatsCount*{count} pinned pin unpin sortLastUpdated sortManual sortPinned sortProjects
  moveToTop moveUp moveDown showMore showLess workWelcome codeWelcome workPlaceholder
  codePlaceholder noProjects noChats themeSystemDesc themeLightDesc themeDarkDesc projectMenu
  newProject projectActions{name} mode work code workHint codeHint theme settingsMenu
  themeSystemWebDesc themeSystemGenericDesc copyRepoUrl
sidebar: label newChat images createImage tools integrations videos audios slides sites search
  chats recent archived archivedCount{count} all filter noResults noArchived unread unreadFilter
  unreadCount*{count} unreadHeader{count} markAllRead noUnread showAllChats chatActions{title}
  open close
sideQuestion: title close new description running askPlaceholder followUp stop sendToChat send
skill: sharedSource instructions viewRead
skills: pluginSkillsTitle pluginSkillsNote customTitle customNote systemTitle systemNote
  badge.officeAndData badge.creativeMedia badge.coreEngineering badge.security badge.dataAndMl
  builtin.frontendDesign.title builtin.frontendDesign.desc builtin.superpowers.title
  builtin.superpowers.desc builtin.reviewAgent.title builtin.reviewAgent.desc
  builtin.securityAudit.title builtin.securityAudit.desc builtin.productDesign.title
  builtin.productDesign.desc builtin.webDebugging.title builtin.webDebugging.desc
  builtin.a11yDebugging.title builtin.a11yDebugging.desc builtin.memoryCookie.title
  builtin.memoryCookie.desc builtin.modernWeb.title builtin.modernWeb.desc builtin.pythonMl.title
  builtin.pythonMl.desc builtin.xlsx.title builtin.xlsx.desc builtin.docx.title builtin.docx.desc
  builtin.pptx.title builtin.pptx.desc builtin.slides.title builtin.slides.desc builtin.pdf.title
  builtin.pdf.desc builtin.generativeUi.title builtin.generativeUi.desc
  builtin.interactiveWidgets.title builtin.interactiveWidgets.desc builtin.imagegen.title
  builtin.imagegen.desc system.automation.title system.automation.desc system.generativeUi.title
  system.generativeUi.desc system.openaiDocs.title system.openaiDocs.desc system.scaffolding.title
  system.scaffolding.desc
source: unavailable checking retry open details addressUnavailable researchIncomplete
  researchVerified unavailableCount{count} state.read state.partial state.context-only
  state.document-summary state.pending state.blocked state.not-found state.rate-limited
  state.network-error state.empty state.unavailable
status: running done empty partial failed declined stopped
storage: quotaExceeded paused manage upgrade usage{used}{quota} grace{date} reclaimed{size}
  fileReclaimed openProject projectFiles attachments empty addonOffer{size}{price} addonBuy
  keepFilesLocal estimatedShortfall{size} title quotaPaused quotaHelp
subagent: parallelRunning{count} singleRunning parallelDone{count} singleDone
  progress{done}{total} steps{count} oneStep working completed failed
toolAction: readSkill running.readSkill webSearch documents running.documents images readImages
  running.readImages running.images video running.video audio running.audio readSource imageSearch
  videoSearch audioSearch mediaLink placesSearch chart dashboard image imageEdit imageReferences
  podcast scheduleTask workspace running.webSearch running.readSource running.imageSearch
  running.videoSearch running.audioSearch running.mediaLink running.placesSearch running.chart
  running.dashboard running.image running.imageEdit running.imageReferences running.podcast
  running.scheduleTask running.workspace planHandoff running.planHandoff replan running.replan
  browserOpen running.browserOpen{host} browserSnapshot running.browserSnapshot browserAct
  running.browserAct browserUpload running.browserUpload browserHandover running.browserHandover
  workspaceOverview running.workspaceOverview workspaceHistory running.workspaceHistory
  projectTask running.projectTask deviceWake running.deviceWake rememberPlaybook
  running.rememberPlaybook browserDownloaded{name} computerWindows running.computerWindows
  computerSnapshot running.computerSnapshot computerAct running.computerAct computerHandover
  running.computerHandover
toolCatalog: search.title search.desc chart.title chart.desc image.title image.desc
  imageEdit.title imageEdit.desc viewImage.title viewImage.desc video.title video.desc audio.title
  audio.desc slides.title slides.desc link.title link.desc discover.title discover.desc
  resource.title resource.desc skill.title skill.desc delegate.title delegate.desc write.title
  write.desc read.title read.desc browse.title browse.desc find.title find.desc command.title
  command.desc notebook.title notebook.desc plan.title plan.desc status.title status.desc
  question.title question.desc schedule.title schedule.desc database.title database.desc git.title
  git.desc debug.title debug.desc tool.title tool.desc
toolName: webResearch places readPages webSearch readPage readDocuments inspectImages inspectVideo
  inspectAudio imageSearch videoSearch audioSearch generateImage editImage renderChart
  renderDashboard generatePodcast scheduleTask googleWorkspace browserOpen browserSnapshot
  browserAct browserUpload browserHandover workspaceOverview workspaceHistory projectTask
  deviceWake rememberPlaybook computerWindows computerSnapshot computerAct computerHandover
tools: intro addMcp importSkill addMarketplace loading skillsLoading sharedTitle sharedNote
  builtInTitle builtInNote allAgentsShort allAgentsDetail coreSubheading videoAndAudio
  videoAndAudioDesc documentUnderstanding documentUnderstandingDesc podcastAndTts
  podcastAndTtsDesc placesAndMaps placesAndMapsDesc googleWorkspace googleWorkspaceDesc
  dataAndCharts dataAndChartsDesc filesAndCode filesAndCodeDesc readFiles readFilesDesc files
  filesDesc edits editsDesc terminal terminalDesc subagents subagentsDesc questions questionsDesc
  skillLookup skillLookupDesc canvasPreview canvasPreviewDesc checkpoints checkpointsDesc
  compaction compactionDesc gitCheckpoints gitCheckpointsDesc agentBufferTitle agentSpecificTitle
  agentSpecificNote todoPlan todoPlanDesc review reviewDesc midTurnSteer midTurnSteerDesc
  notebookEdit notebookEditDesc scheduleTasks scheduleTasksDesc worktreeSubagents
  worktreeSubagentsDesc subagentsAndPlan subagentsAndPlanDesc reviewAndSteer reviewAndSteerDesc
  reviewAndAutomation reviewAndAutomationDesc planAndNotebooks planAndNotebooksDesc buffer.zundra
  buffer.codex buffer.claude zundra.branchSubagents zundra.branchSubagentsDesc zundra.schedules
  zundra.schedulesDesc zundra.liveSteer zundra.liveSteerDesc zundra.multimodal
  zundra.multimodalDesc zundra.autoThinking zundra.autoThinkingDesc zundra.matesCloud
  zundra.matesCloudDesc codex.taskPlan codex.taskPlanDesc codex.reviewAudit codex.reviewAuditDesc
  codex.liveSteer codex.liveSteerDesc codex.sandbox codex.sandboxDesc codex.nativeAccount
  codex.nativeAccountDesc claude.planMode claude.planModeDesc claude.worktree claude.worktreeDesc
  claude.notebooks claude.notebooksDesc claude.backgroundTasks claude.backgroundTasksDesc
  available mcpTitle mcpNote mcpEmpty mcpTools*{count} disabled configured auth.notLoggedIn
  auth.oAuth auth.bearerToken auth.unsupported skillsIntro skillsTitle skillsNote skillsEmpty
  skillSharedBadge skillBuiltInBadge pluginsTitle pluginsNote pluginsEmpty skillsFooterNote
  loadError{section}{detail} note previewNote connectionUnknown partialLoad builtInBrowser
  builtInBrowserDesc computerUseDesc
turn: sentAt{time} repliedAt{time} workedFor{duration} failedAfter{duration}
  stoppedAfter{duration} stepsCount*{count} elapsedDetail endedAt{time} branchFromHere
  restoreSuccess*{count} thinking thoughts progressNote queuedOffline working
  reconnecting{attempt}{max} retrying recovering requestErrors{count} requestsRecovered{count}
  waiting stopped incomplete copy goodResponse badResponse bookmark unbookmark scrubber
  jumpToTurn{index} promptFallback{index} commandsRun*{count} regenerate
  regenerateWithRestore*{count} copyPrompt editPrompt showMore showLess restoreCheckpoint
  restoreCheckpointFiles*{count} restoreConversation restoreFilesToggle*{count}
  keepFilesToggle*{count} restoreAndSend wrapCode unwrapCode wrapShort wrappedShort copyTable
  tokensShort{total} cachedShort{percent} usageDetail{input}{cached}{output}{reasoning} copyCode
  copyImage copiedImage downloadImage copyOutput code plainText expandCode{count} collapseCode
  linesCount{count} rowsCount{count} tablePreview moreRowsInCanvas{count} diagram diagramSource
  diagramRendering diagramUpdating diagramStale diagramIncomplete loadEarlier errorTitle
  networkErrorTitle networkErrorBody authErrorTitle authErrorBody quotaErrorTitle quotaErrorBody
  imageAlt toolImageAlt imageUnavailable linkBlocked
understanding: videos*{count} images*{count} inputs*{count}
usage: turnCount*{count} callCount*{count} reportedTokens{count} inYear{year} noTokens
  partialTokens tokenNote emptyDay emptyYear selectDay loadFailed recordProblem webIntro
  webFootnote
window: saveFailed title{title}
workflow: clarify clarifyDesc clarifyPlaceholder boost boostDesc boostPlaceholder swarm swarmDesc
  swarmPlaceholder goal goalDesc goalPlaceholder schedule scheduleDesc schedulePlaceholder side
  sideDesc sidePlaceholder review reviewDesc reviewPlaceholder learn learnDesc
workspace: syncFailed
ui: cf1aa6cc5951 ec4ab28828b3 cc9615811a9c db6346b25fd9 333c68416a56 cce937e89144 97b91f0aadb5
  d90e45027d96 630a2a807eef 3497d4017ef5 0b1d7a575639 b31f0d77c3cd a3a1b2907324 a429e8ba85de
  cfb0029e791c 50d9fa780c76 8f102c2baf65 7de4209c8317 fe2b93169606 a2d285b35287 354f979ed1b2
  3562a0cc253f be20d7ed8e61 0e1662a53816 5fc7c618b489 b1fd95576597 edc82d69e76d a6e600a10fed
  099d3fb9f1e4 80d695e803fb 2a6141e43be0 be0817e75f5b 562209904368 c3386867cbb1 22b261c2c2fa
  93e7d8c3994f 2b082ff09bf8 3d7db37d08f9 888020d1435c 5928e1ab356e b2dc6ec57676 a7e2d26e8d15
  3a6e416aaf68 c54a061dfcc1 9df609548dde b0aa8a6c35b4 2b4244fb2663 677fe21b65f4 b6d6bf5425c4
  d23ba89ba80f 645cdb5f24ca 16592f7749bd de7ace3d6b51 9b3ffb130d68 7f67ab5dae29 2923740fe800
  0e52f6b9d025 e213c161d5ce 9d488ff37c15 87fd247fb4b7 30f02e5cee1c 78462a999156 e5dbdffb8816
  58cdb36a5402 0eb92c0d19c9 90a093c82626 9f21ddfde7f5 c1288c965a9f 64e52412f96d 9effa0b74884
  340ac4c3fd1f cf0ee3547a4e c0445891bb2a 1356a57a7a4b 40bcf116d641 00ef0d057422 72f908e983b0
  286d83d11187 7bf1a79c48e4 ca8e826d9c2e 32258ba63e80 981239b347eb 6e19e23bf63e 29a0eeca2e73
  a09579fd16b7 c02dd9390c83 49e49bb4401e 4eccaa6e65cf 7a0785f8a500 f7a54ae4de83 7b7fb2cb5497
  06d8b8863ec7 4bc74b21357c 760ed96061ac a25b297276d4 b807ad0945e7 873147fa7659 1adf66b33f79
  3a4e0458fad4 5bf31897b59c b0f45087af85 d38d0f2b9559 6dfe471ecd39 aae4c47657d6 addf321bfa5b
  9f010485fddf f146848d4183 7a994109e5b7 b6798bcee84a eebdbb25cbbc 0155d01cec8e d677190e0a99
  2ec562622e4a 14c74f1af807 d8631d8aaebe 325dd8bad4a5 5daa99d70705 30dde54be299 6b620573ab70
  de3ad720b6cc e63f83587359 03281c874efa 0b938969d8a0 f0063b808736 4b78665bec78 38da1505ca83
  7679d4dbddc1 8f4375ec65c2 89f6832560de c1a5a1fa29c1 726ce589324f 779806c2d55e cc7ef06a6b4d
  001edf39acd5 2b76803bf084 a9a67f7866c7 ae5239ec63f2 1bdb0db00f57 47a16907da46 4471ce21929a
  438cf18e9838 6e9d223b2c74 a039dfb9628b 2febcb46cb52 355b477993bc 30b27caae385 6e6350e6dee1
  53cf0c9bbf40 23c952fa757b 6cbebfa2c599 0cb8a702286d d7d5739c8b0a a4d50fb85403 b3d579bcd88b
  876a4379087b a20d12c5e9c4 94726881038b 88667ed9e9b5
`;
