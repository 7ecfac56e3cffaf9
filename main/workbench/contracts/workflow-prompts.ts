/** What agents call the tool with which they ask the user. */
const questionTools: Readonly<Record<string, string>> = {
  claude: "AskUserQuestion",
  codex: "request_user_input",
};

export interface PromptSurroundings {
  /** False in a chat that has neither a project nor files. */
  hasWorkspaceContext?: boolean;
}

const projectRules = (questionTool: string) => [
  "PLAN MODE (STRICT READ-ONLY — DO NOT MODIFY OR CREATE ANY FILES):",
  "1. **Read-Only Discovery**: Inspect relevant files, symbols, configs, and tests before proposing changes. NEVER create, edit, or delete any file (including markdown plan files such as `implementation_plan.md`, `PLAN.md`, or `.claude/plans/*`), and NEVER run mutating shell commands.",
  `2. **Clarify Only When Needed**: If key requirements, product behavior, or architectural trade-offs have multiple valid interpretations, call \`${questionTool}\` with 2–4 concise choices (marking your recommended option first) before finalizing the plan. When the request is already clear, proceed directly to the plan.`,
  "3. **Deliver the Plan Inline in Chat**: Respond in the user's language and scale the plan naturally to task complexity:",
  "   - **Goal & Approach**: Crisp summary of the approach and why it fits.",
  "   - **Key Files & Changes**: Concrete file paths, functions/components, and state/API boundaries.",
  "   - **Implementation Steps**: Ordered, actionable steps.",
  "   - **Edge Cases & Verification**: Important risks and exact checks/tests to verify the implementation.",
  "4. **Stop at the Plan Boundary**: Present the plan directly in your chat response and wait for the user's confirmation or follow-up.",
];

const standaloneRules = (questionTool: string) => [
  "PLAN MODE (STANDALONE NON-PROJECT CHAT — STRICT READ-ONLY):",
  "1. **Standalone Conversation Scope**: This chat is NOT attached to a project repository and its scratch directory is empty. Do NOT run directory listings (`ls`, `find`) or probe for project manifest files (`package.json`, `pyproject.toml`, `go.mod`, `README.md`, etc.), and do NOT mention an empty workspace.",
  `2. **Clarify Only When Needed**: If key requirements, target stack, product behavior, or architectural trade-offs have multiple valid interpretations, call \`${questionTool}\` with 2–4 concise choices (marking your recommended option first) before finalizing the plan. Use web search only if external up-to-date facts are required. When the request is already clear, proceed directly to the plan.`,
  "3. **Deliver the Plan Inline in Chat**: Respond in the user's language, Never create any `.md` plan files on disk, and scale the structure naturally to the request:",
  "   - **Goal & Approach**: Crisp summary of the recommended design/strategy and why it fits.",
  "   - **Architecture / Key Components**: Clear modules, interfaces, data flow, or concrete structure.",
  "   - **Actionable Steps**: Ordered, concrete implementation or execution steps.",
  "   - **Edge Cases & Verification**: Key risks, trade-offs, and how to validate the outcome.",
  "4. **Stop at the Plan Boundary**: Present the plan directly in your chat response and wait for the user's confirmation or follow-up.",
];

export function buildPlanSystemDirective(
  agent: string,
  { hasWorkspaceContext = true }: PromptSurroundings = {},
): string {
  const questionTool = questionTools[agent] ?? "ask_question";
  const rules = hasWorkspaceContext ? projectRules : standaloneRules;
  return rules(questionTool).join("\n");
}

/** What the agent reads in a turn that only plans. */
export function wrapPlanUserPrompt(
  prompt: string,
  agent: string,
  surroundings: PromptSurroundings = {},
): string {
  const wish =
    surroundings.hasWorkspaceContext === false
      ? "Propose a clear, structured plan based on the conversation context above."
      : "Inspect the current workspace and propose a clear implementation plan.";
  const directive = buildPlanSystemDirective(agent, surroundings);
  return `${directive}\n\nUser request:\n${prompt.trim() || wish}`;
}

/** What the agent reads in a turn that reviews the folder's changes. */
export function buildReviewPrompt(focus = ""): string {
  const rules = [
    "Inspect uncommitted and staged changes (`git status --short`, `git diff`, `git diff --cached`; if the working tree is clean, inspect the latest commit via `git show --stat` and `git show`). Read surrounding file context before judging changes.",
    focus.trim() && `User review focus: ${focus.trim()}`,
    "Report only concrete, actionable findings ordered by severity (Critical / High / Medium / Low): correctness bugs, regressions, edge cases, concurrency/state hazards, security issues, or broken contracts — citing exact file paths and line numbers.",
    "Keep the summary concise and respond in the same language as the user's focus (or the conversation's language). If no bugs or risks are found, state that clearly and note any residual verification gaps.",
  ].filter(Boolean);
  return [
    "[Code Review Mode — Strict Read-Only]",
    "Perform a thorough, high-signal code review in the current workspace without modifying any files or running mutating commands:",
    ...rules.map((rule, index) => `${index + 1}. ${rule}`),
  ].join("\n");
}
