import { readFileSync } from "node:fs";
import { join } from "node:path";
import { programFolder } from "@zundra/system/program-folder";

export interface CuratedSkill {
  /** Also the name of its folder. */
  id: string;
  icon: string;
  titleKey: string;
  descKey: string;
  badgeKey?: string;
  category?: string;
}

const key = (name: string, part: string) => `skills.builtin.${name}.${part}`;
const skill = (id: string, icon: string, name: string, badgeKey?: string): CuratedSkill => ({
  id,
  icon,
  titleKey: key(name, "title"),
  descKey: key(name, "desc"),
  ...(badgeKey && { badgeKey, category: "core" }),
});

/** What every agent needs to make the things that the program shows. */
export const PRIMARY_RUNTIME_SKILLS: readonly CuratedSkill[] = [
  skill("xlsx", "chart", "xlsx"),
  skill("docx", "file", "docx"),
  skill("slides", "slides", "slides"),
  skill("pptx", "slides", "pptx"),
  skill("pdf", "file", "pdf"),
  skill("charts-dashboards", "chart", "generativeUi"),
  skill("interactive-widgets", "artifacts", "interactiveWidgets"),
  skill("imagegen", "image", "imagegen"),
];

export const CURATED_BUILTIN_SKILLS: readonly CuratedSkill[] = [
  skill("frontend-design", "sidebar", "frontendDesign", "mcp.badge.designToCode"),
  skill("superpowers", "bolt", "superpowers", "skills.badge.coreEngineering"),
  skill("review-agent", "eye", "reviewAgent", "skills.badge.coreEngineering"),
  skill("security-audit", "shield", "securityAudit", "skills.badge.security"),
  skill("python-ml", "terminal", "pythonMl", "skills.badge.dataAndMl"),
];

/** Skills that the Codex tool brings itself: listed, never written. */
export const AGENT_SYSTEM_SKILLS = [
  {
    id: "codex-openai-docs",
    agent: "codex",
    titleKey: "skills.system.openaiDocs.title",
    descKey: "skills.system.openaiDocs.desc",
    matchNames: ["openai-docs"],
  },
  {
    id: "codex-scaffolding",
    agent: "codex",
    titleKey: "skills.system.scaffolding.title",
    descKey: "skills.system.scaffolding.desc",
    matchNames: ["skill-creator", "skill-installer"],
  },
] as const;

/** Skills of earlier versions, by the folder in which they were written. */
export const retiredSkills = {
  runtime: ["deep-research-and-media", "pptx", "generative-ui"],
  builtin: [
    "deep-research-and-media",
    "pptx",
    "generative-ui",
    "modern-web",
    "product-design",
    "web-debugging",
    "a11y-debugging",
    "memory-cookie-debugging",
  ],
  plugins: [
    "gcp-bigquery-pipelines",
    "flutter-android-engineering",
    "vercel-nextjs-ai-cloud",
    "remotion-hyperframes-video",
    "web-data-visualization",
    "security-and-tdd-workflows",
    "financial-modeling-equity-research",
    "deepmind-science-cheminformatics",
  ],
} as const;

export type SkillGroup = keyof typeof retiredSkills;

/** The text that an agent reads, as the program is shipped with it. */
export function skillMarkdown(group: SkillGroup, id: string): string {
  return readFileSync(join(programFolder, "resources/skills", group, `${id}.md`), "utf8");
}
