import type { AssistantDuty, PersonalBot } from "@zundra/protocol/records/assistants";
import { settings } from "@zundra/protocol/settings";

/** What the chief of staff was told in earlier versions, and what stands for it now. */
const formerInstructions =
  /^organize the owner['’]s requests,\s*prepare private briefings and delegate read-only tasks to explicitly selected assistants\.?$/i;
const chiefsInstructions = "Plan priorities, draft responses, and stay on top of daily work.";

export function assistantDisplayName(name: string, roleKind?: PersonalBot["roleKind"]): string {
  const shown = name.trim();
  const isUnnamed = roleKind === "chief-of-staff" && shown.toLowerCase() === "chief of staff";
  if (!shown || isUnnamed) return "Daily assistant";
  // "research", but not "iPhone".
  return /^[a-z](?![A-Z])/.test(shown) ? shown.charAt(0).toUpperCase() + shown.slice(1) : shown;
}

export const assistantInstructions = (text: string): string =>
  formerInstructions.test(text.trim()) ? chiefsInstructions : text;

/** The same object when there is nothing to change. */
export function normaliseAssistant(bot: PersonalBot): PersonalBot {
  const name = assistantDisplayName(bot.name, bot.roleKind);
  const soulMarkdown = assistantInstructions(bot.soulMarkdown);
  const isSame = name === bot.name && soulMarkdown === bot.soulMarkdown;
  return isSame ? bot : { ...bot, name, soulMarkdown };
}

const longestSummary = 110;

/** What the assistant does, in one line. */
export function assistantSummary(instructions: string): string {
  const lines = assistantInstructions(instructions).split("\n");
  const line = lines.map((text) => text.replace(/^[#>*\-\s]+/, "").trimEnd()).find(Boolean) ?? "";
  return line.length > longestSummary ? `${line.slice(0, longestSummary - 3)}…` : line;
}

/** The assistants' own part of an address, without what followed a plus sign; "" for anybody else's. */
export function inboxAddress(address: string): string {
  const domain = `@${settings.web.inboxMailDomain}`;
  if (!address.toLowerCase().endsWith(domain)) return "";
  const [handle = ""] = address.split("@");
  return `${handle.replace(/\+.*/, "")}${domain}`;
}

const briefsOfMail = /^prepare (?:a |useful )?private briefings? from verified mail\b/i;

/** Made by the service itself for each assistant with an inbox. */
export const isMailBriefingTrigger = ({ kind, title }: AssistantDuty): boolean =>
  kind === "trigger" && briefsOfMail.test(title.trim());
