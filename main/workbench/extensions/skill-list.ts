import { existsSync, readdirSync, readFileSync, statSync } from "node:fs";
import { basename, dirname, join } from "node:path";
import { isRecord } from "@zundra/protocol/values";
import { readOrBeginAnew } from "@zundra/system/damaged-file";
import { readJsonState } from "@zundra/system/json-state";
import { atomicJson } from "@zundra/system/replace-file";
import { type SkillWords, wordsOfSkill } from "./skill-front-matter.ts";

/** A skill that the user has switched on for all agents. */
export interface SharedSkill {
  /** The skill's folder, or its `SKILL.md`. */
  path: string;
  enabled?: boolean;
}

/** Below the program's data: skills that were copied in. */
export const importedSkills = "imported-skills";

/** The skills that all agents get, in one file. */
export class SkillList {
  readonly #root: string;
  readonly #path: string;
  readonly #onProblem: (error: unknown) => void;

  constructor(root: string, onProblem: (error: unknown) => void) {
    this.#root = root;
    this.#path = join(root, "shared-skills.json");
    this.#onProblem = onProblem;
  }

  read(): SharedSkill[] {
    const skills = readOrBeginAnew(this.#path, this.#onProblem, () =>
      readJsonState(this.#path, { empty: () => this.#imported(), accept: acceptSkills }),
    );
    return skills.map((skill) => (isThere(skill) ? skill : this.#moved(skill)));
  }

  /** Of a lost list: nobody could use, remove or copy in again what no list names. */
  #imported(): SharedSkill[] {
    const folder = join(this.#root, importedSkills);
    if (!existsSync(folder)) return [];
    const skills = readdirSync(folder).map((name) => ({ path: join(folder, name), enabled: true }));
    return skills.filter(isThere);
  }

  /** The program's own folder may lie elsewhere than it did, and its skills with it. */
  #moved(skill: SharedSkill): SharedSkill {
    const folder = skillFolder(skill.path);
    const path = join(this.#root, basename(dirname(folder)), basename(folder));
    const moved = { ...skill, path };
    return isThere(moved) ? moved : skill;
  }

  write(skills: readonly SharedSkill[]): void {
    atomicJson(this.#path, skills);
  }
}

const isSkill = (entry: unknown) => isRecord(entry) && typeof entry.path === "string";

function acceptSkills(document: unknown): SharedSkill[] {
  if (!Array.isArray(document) || !document.every(isSkill)) throw new Error("Unknown format.");
  return document as SharedSkill[];
}

/** The folder of a skill that is named by it, or by its `SKILL.md`. */
export function skillFolder(path: string): string {
  // Hundreds of paths are compared with each other, and most end in a name.
  const trimmed = /[\\/]$/.test(path) ? path.replace(/(?<=[^\\/])[\\/]+$/, "") : path;
  return basename(trimmed).toLowerCase() === "skill.md" ? dirname(trimmed) : trimmed;
}

export const isThere = ({ path }: SharedSkill) => existsSync(join(skillFolder(path), "SKILL.md"));

/** Two entries of one name are the same skill. */
export const normalizeSkillSlug = (path: string) => basename(skillFolder(path));

/** What agents call a skill. */
export const skillName = (path: string) => normalizeSkillSlug(path).replaceAll(/[^\w-]/g, "-");

/** With the state of the file for which they hold. */
const knownWords = new Map<string, { state: string; words: SkillWords }>();

/** What a skill says of itself; nothing where it says it wrongly. */
export function parseSkillFrontmatter(path: string): SkillWords {
  const file = join(skillFolder(path), "SKILL.md");
  const status = statSync(file, { throwIfNoEntry: false });
  if (!status?.isFile()) return {};
  const state = [status.ino, status.size, status.mtimeMs, status.ctimeMs].join(":");
  const known = knownWords.get(file);
  if (known?.state === state) return known.words;
  const words = wordsOfSkill(readFileSync(file, "utf8"));
  knownWords.set(file, { state, words });
  return words;
}
