import type { PersonalBot, PersonalBotSettings } from "@zundra/protocol/records/assistants";
import { normaliseAssistant } from "../../facts/assistant-words.ts";
import { defaultPortraitFor, portraitOf } from "../../kit/assistants/portraits.ts";
import { assistantSlug } from "./slug.ts";
import type { ReadPhoto } from "./read-photo.ts";

export const tones = ["direct", "warm", "professional", "candid"] as const;
type Tone = (typeof tones)[number];

/** What the user has filled in. */
export interface AssistantForm {
  name: string;
  instructions: string;
  tone: Tone;
  /** The name of a portrait, or "custom". */
  avatar: string;
  /** For a new assistant, until there is one to whom it belongs. */
  photo?: ReadPhoto | undefined;
  /** Of a portrait that is to be made. */
  description: string;
}

const avatarOf = (bot: PersonalBot) => (bot.avatar === "custom" ? bot.avatar : portraitOf(bot));

/** The form as it opens. `bots`: the active ones. */
export function formOf(bot: PersonalBot | "new", bots: readonly PersonalBot[]): AssistantForm {
  if (bot === "new") {
    const avatar = defaultPortraitFor(bots);
    return { name: "", instructions: "", tone: "direct", avatar, description: "" };
  }
  const { name, soulMarkdown: instructions, tone = "direct" } = normaliseAssistant(bot);
  return { name, instructions, tone, avatar: avatarOf(bot), description: "" };
}

/** A new assistant is always something to save. */
export function isChanged(form: AssistantForm, bot: PersonalBot | "new"): boolean {
  if (bot === "new") return true;
  const before = formOf(bot, []);
  return (
    form.name.trim() !== before.name ||
    form.instructions.trim() !== before.instructions.trim() ||
    form.tone !== before.tone ||
    form.avatar !== before.avatar ||
    form.description.trim() !== ""
  );
}

export function newSettings(form: AssistantForm, taken: readonly string[]): PersonalBotSettings {
  const isCustom = form.photo !== undefined || form.description.trim() !== "";
  const name = form.name.trim();
  return {
    slug: assistantSlug(name, taken),
    name,
    avatar: isCustom ? "custom" : form.avatar,
    roleKind: "specialist",
    soulMarkdown: form.instructions,
    defaultAgent: "zundra",
    defaultEffort: "high",
    tone: form.tone,
    budgetPolicy: { maxStage2RunsPerHour: 12, maxDailyCredits: 100 },
  };
}

export function changedSettings(form: AssistantForm, bot: PersonalBot): PersonalBotSettings {
  const { slug, roleKind, defaultAgent, defaultEffort, budgetPolicy } = bot;
  return {
    slug,
    name: form.name.trim(),
    avatar: form.avatar,
    roleKind,
    soulMarkdown: form.instructions,
    defaultAgent,
    defaultEffort,
    tone: form.tone,
    budgetPolicy,
  };
}
