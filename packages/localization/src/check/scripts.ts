import { byLanguage, words } from "./by-language.ts";

const cyrillic = /\p{Script=Cyrillic}/u;

/** A letter of the script, for languages that aren't written in Latin letters. */
const letters = byLanguage({
  am: /\p{Script=Ethiopic}/u,
  "ar fa ur": /\p{Script=Arabic}/u,
  "bg kk ru uk": cyrillic,
  bn: /\p{Script=Bengali}/u,
  el: /\p{Script=Greek}/u,
  gu: /\p{Script=Gujarati}/u,
  he: /\p{Script=Hebrew}/u,
  "hi mr ne": /\p{Script=Devanagari}/u,
  ja: /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}]/u,
  km: /\p{Script=Khmer}/u,
  kn: /\p{Script=Kannada}/u,
  ko: /\p{Script=Hangul}/u,
  lo: /\p{Script=Lao}/u,
  ml: /\p{Script=Malayalam}/u,
  my: /\p{Script=Myanmar}/u,
  pa: /\p{Script=Gurmukhi}/u,
  si: /\p{Script=Sinhala}/u,
  ta: /\p{Script=Tamil}/u,
  te: /\p{Script=Telugu}/u,
  th: /\p{Script=Thai}/u,
  "zh-Hans zh-Hant": /\p{Script=Han}/u,
});

/** Names, addresses and samples that may stay as they are in every script. */
const names = new RegExp(
  [
    "Zundra( Desktop| Browser Bridge)?",
    "Calendar, Drive, Docs, Sheets",
    "Google( Workspace| Maps| Search| Calendar| Cloud| AI Studio| AI| API)?",
    "Gemini( Docs| Developer Kit| API)?|Gmail|Firebase|Chrome DevTools|Flutter|Android",
    "Apple( Calendar)?|Xcode|macOS|Windows|iOS|Outlook",
    "Claude( Code)?|Anthropic|Codex( CLI)?|OpenAI|CLI|SDK|API|MCP|JSON|RSS|(Payload )?SHA-256|URL|Postgres|SQLite",
    "@BotFather|Feishu( Open Platform)?|Slack( Apps)?|Discord( Portal)?|Telegram",
    "GitHub|Git|Homebrew|npm|Playwright|Context7( Docs)?|Figma|Notion( Workspace)?|Supabase|Linear|Stripe",
    "Markdown|Mermaid|Vercel|Next.js|Remotion|Jupyter|Webhook|https://…|my-tools",
  ].join("|"),
  "g",
);

/** The part of the Serbian texts that is written in Latin letters; the rest is Cyrillic. */
const latinSerbian = {
  families: words("appUpdate bridge execution export goal history schedule"),
  keys: words(`
    share.menu share.title share.titleArtifact share.loading share.loadFailed share.retry
    share.publishFailed share.revokeFailed share.openFailed share.copyFailed share.emptyTurns
    share.modeLabel share.kind.chat share.kind.artifact share.turns share.turnsSelected
    share.singleTurnSummary share.newerTurnsNotice share.includeLatest share.selectAll
    share.clearSelection share.turnFallback
    general.devicesTitle general.devicesNote general.deviceOnline general.deviceOffline
    general.deviceFolderSingle general.devicesEmpty general.devicesEmptyDesc
    artifact.readSnapshot artifact.changeSnapshot artifact.latestUnavailable drafts.unconfirmed
    shell.newCloudProject sideQuestion.stop sideQuestion.send sideQuestion.sendToChat
    agentTasks.title agentTasks.description agentTasks.empty agentTasks.queuedMessages
    mates.settingsIntro mates.sectionReach mates.sectionApps mates.sectionCalendar mates.gmailDesc
    mates.gmailConsentReady mates.enableGmail mates.calendarTitle mates.calendarDesc
    mates.calendarCopied tools.googleWorkspaceDesc tools.builtInBrowser tools.builtInBrowserDesc
  `),
};

/** A label of a word or two may be the same in two languages; more words never are. */
const mostSharedWords = 3;

/** Whether the text looks as if it had been left in English, or were in the wrong letters. */
export function scriptProblem(language: string, key: string, english: string, text: string) {
  const own = english.replace(/\{\w+\}/g, "").replace(names, "");
  if (language === "en" || !/\p{L}/u.test(own)) return undefined;
  const words = own.match(/\p{L}{2,}/gu) ?? [];
  if (text === english && words.length > mostSharedWords) return "is still in English";
  if (language !== "sr") {
    const letter = letters.get(language);
    return letter && !letter.test(text) ? "holds no letter of the language’s script" : undefined;
  }
  const [family = ""] = key.split(".");
  const latin = latinSerbian.families.has(family) || latinSerbian.keys.has(key);
  if (latin) return cyrillic.test(text) ? "should be in Latin letters" : undefined;
  return cyrillic.test(text) ? undefined : "should be in Cyrillic letters";
}
