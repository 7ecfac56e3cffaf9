import { t } from "@zundra/localization/strings";

const learning =
  "Distill the key lessons, fixes, or conventions established in this conversation into concise, reusable workspace guidelines in AGENTS.md in the current working directory. Update or create AGENTS.md cleanly without duplicating existing rules, and never mention internal runtime paths or external tools.";
const interview =
  "Interview me to clarify requirements, edge cases, and design trade-offs before implementation.";

interface SlashPrompt {
  /** What the agent reads. */
  alone: string;
  about: (body: string) => string;
  /** What the user sees of a command without more words. */
  label: () => string;
  /** For an agent to which such a command means nothing. */
  plain?: Pick<SlashPrompt, "alone" | "about">;
}

const clarify: SlashPrompt = {
  alone: `/grill-me ${interview}`,
  about: (body) => `/grill-me ${body}`,
  label: () => t("workflow.clarify"),
  plain: { alone: interview, about: (body) => `${interview}\n\n${body}` },
};

const passedOn = (command: string, label: () => string): SlashPrompt => ({
  alone: `/${command}`,
  about: (body) => `/${command} ${body}`,
  label,
});

const slashPrompts: Readonly<Record<string, SlashPrompt>> = {
  clarify,
  "grill-me": clarify,
  learn: {
    alone: learning,
    about: (body) => `${learning}\n\nFocus on: ${body}`,
    label: () => "Save learnings",
  },
  boost: passedOn("boost", () => "Deep solve"),
  goal: passedOn("goal", () => t("workflow.goal")),
  schedule: passedOn("schedule", () => t("workflow.schedule")),
};

const command = new RegExp(`^/(${Object.keys(slashPrompts).join("|")})(?:\\s+([^]*))?$`, "i");

/**
 * Puts the prompt in the place of a command with which a message to Zundra's own agent begins. `hasCommands`: the
 * program's own engine works as that agent, and has commands for some of it.
 */
export function resolveZundraPrompt(
  text: string,
  hasCommands = false,
): { wirePrompt: string; displayText: string } {
  const [, name = "", body] = command.exec(text.trim()) ?? [];
  const prompt = slashPrompts[name.toLowerCase()];
  if (!prompt) return { wirePrompt: text, displayText: text };
  const { alone, about } = (!hasCommands && prompt.plain) || prompt;
  if (!body) return { wirePrompt: alone, displayText: prompt.label() };
  return { wirePrompt: about(body), displayText: body };
}
