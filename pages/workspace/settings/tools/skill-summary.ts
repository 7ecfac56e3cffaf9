/** Written for agents: when to use the skill, and when not. */
const instructions =
  /\s(?:Use this skill|Use when|Do not use|Don['’]t use|Trigger|MANDATORY:|Also use|Do NOT).*$/is;

/** What a skill does, in one sentence. */
export function skillSummary(description: string): string {
  const text = description.replace(/\s+/g, " ").trim();
  const words = text.replace(instructions, "");
  return /^.*?\.(?=\s)/.exec(words)?.[0] ?? (words || text);
}
