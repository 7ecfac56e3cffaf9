import type { IconName } from "../icons/icon-drawings.ts";
import { rememberedByText } from "./remembered.ts";
import { separateWords } from "./tool-call.ts";

/** Words in a tool's name or description, and the icon that they suggest; the first row that fits. */
const wordIcons: readonly (readonly [icon: IconName, words: string])[] = [
  ["search", "search|find|query|lookup|filter"],
  ["chart", "chart|plot|graph|viz|metric|analytics"],
  ["image", "image|photo|picture|screenshot|draw|canvas"],
  ["film", "video|movie|clip|animation"],
  ["audio", "audio|voice|speech|sound|music"],
  ["slides", "slide|deck|presentation"],
  ["eye", "view|preview|inspect|watch"],
  ["fileDiff", "edit|write|update|patch|modify|replace|insert"],
  ["file", "file|document|doc|pdf|page|note|sheet|read"],
  ["folder", "folder|directory|project|workspace|archive"],
  ["terminal", "command|exec|run|shell|terminal|script|cli"],
  ["code", "code|compile|build|cell|notebook|symbol|ast"],
  ["layers", "database|db|tables?|sql|store|bucket|datasets?|records?"],
  ["globe", "web|http|url|site|browser|link|fetch|domain"],
  ["branch", "git|branch|repo|commit|merge|pr"],
  ["shieldCheck", "auth|login|token|key|secret|permission|security|rule"],
  ["gauge", "bug|error|debug|trace|test|audit|lint"],
  ["message", "message|chat|comment|post|email|send|notify|ask"],
  ["user", "user|account|profile|member|team"],
  ["bot", "agent|bot|model|assistant"],
  ["clock", "schedule|cron|timer|calendar|event|remind|alarm"],
  ["listCheck", "plan|todo|task|checklist|status|progress"],
  ["rocket", "deploy|launch|publish|release|ship"],
  ["sparkle", "protein|molecule|structure|gene|variant|genome|bio|chem"],
];

const rules = wordIcons.map(([icon, words]) => ({
  icon,
  pattern: new RegExp(`\\b(?:${words})\\b`, "i"),
}));

/** The icon of a tool whose kind is not known. */
export function toolIconName(name: string, description = ""): IconName {
  return iconForText(`${separateWords(name)} ${description}`.replaceAll("_", " "));
}

const iconForText = rememberedByText(
  (text): IconName => rules.find(({ pattern }) => pattern.test(text))?.icon ?? "plug",
);
