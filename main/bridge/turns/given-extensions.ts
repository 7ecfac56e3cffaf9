import { join } from "node:path";
import type { BridgeDesktopTurnStart } from "@zundra/protocol/bridge";
import { sha256 } from "@zundra/system/sha256";
import { stageAccountExtensions } from "../../workbench/extensions/account-extensions.ts";
import {
  parseSkillFrontmatter,
  type SharedSkill,
  skillName,
} from "../../workbench/extensions/skill-list.ts";
import type { Workbench } from "../../workbench/workbench.ts";
import type { TurnBinding } from "./turn-binding.ts";

/** Skills and rules of the user's account, for the agents that work on a chat here. */
export class GivenExtensions {
  /** What agents are always to know. */
  rules = "";
  #given = "";
  readonly #own: Workbench["extensions"];
  readonly #root: string;
  readonly #seen: TurnBinding["seen"];

  constructor({ extensions }: Workbench, root: string, { seen }: TurnBinding) {
    this.#own = extensions;
    this.#root = root;
    this.#seen = seen;
  }

  /** From now on there are those that came with the turn, and no others. */
  take({ extensions = [], billingSource }: BridgeDesktopTurnStart): void {
    const given = JSON.stringify([extensions, billingSource]);
    if (given === this.#given) return;
    const rules = stageAccountExtensions(this.#own, this.#root, extensions);
    // That one looks for skills in a home that others use, too.
    const skills = billingSource === "codex-account" ? this.#own.effectiveSharedSkills() : [];
    this.rules = [rules, skills.length > 0 && listOf(skills)].filter(Boolean).join("\n\n");
    this.#given = given;
  }

  /** For a conversation that goes on, when they have changed: its agent keeps the instructions that it began with. */
  get changedRules(): string {
    return this.#heard === markOf(this.rules) ? "" : `${changed}\n\n${this.rules || "None."}`;
  }

  /** The agent knows the present ones. */
  rulesHeard(): void {
    this.#seen.delete(this.#heard);
    const mark = markOf(this.rules);
    if (mark) this.#seen.add(mark);
  }

  get #heard(): string {
    return [...this.#seen].find((id) => id.startsWith(markStart)) ?? "";
  }
}

const markStart = "rules:";
const markOf = (rules: string) => rules && markStart + sha256(rules);

const changed =
  "The user's standing instructions are these from now on. Earlier ones no longer hold.";

const listOf = (skills: readonly SharedSkill[]): string =>
  [
    "The user has skills for you. Before you do what one of them is for, read its SKILL.md:",
    ...skills.map(({ path }) => {
      const { name = skillName(path), description = "" } = parseSkillFrontmatter(path);
      return `- ${name}: ${description} (${join(path, "SKILL.md")})`;
    }),
  ].join("\n");
