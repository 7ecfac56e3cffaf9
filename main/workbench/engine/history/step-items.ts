import type { TurnItem } from "@zundra/protocol/records/turn";
import { isRecord, recordsIn, textOf, trimmedText } from "@zundra/protocol/values";
import { stepCall, within, zundraSearchOutput } from "./step-results.ts";

type Fields = Record<string, unknown>;

const statuses: Readonly<Record<string, string>> = {
  CORTEX_STEP_STATUS_DONE: "completed",
  CORTEX_STEP_STATUS_ERROR: "failed",
  CORTEX_STEP_STATUS_CANCELED: "interrupted",
  CORTEX_STEP_STATUS_INTERRUPTED: "interrupted",
};

/** The engine's word for how far a step is, in the words of items. */
export const stepStatus = ({ status }: Fields): string => statuses[textOf(status)] ?? "inProgress";

/**
 * What an agent has done, out of the engine's own records of its conversation. Only what is named here is taken over:
 * the rest may hold signatures, or data of accounts.
 */
export const zundraTaskItems = (conversationId: string, steps: readonly Fields[]): TurnItem[] =>
  steps.flatMap((step, index) => itemsOf(step, `${stepPrefix(conversationId)}${index}`));

/** How the names of such items begin. */
const stepPrefix = (conversationId: string) => `task:${conversationId}:`;

function itemsOf(step: Fields, id: string): TurnItem[] {
  const status = stepStatus(step);
  const said = within(step, "plannerResponse");
  const thought = said.thinkingRedacted ? "" : textOf(said.thinking);
  const words =
    typeof said.modifiedResponse === "string" ? said.modifiedResponse : textOf(said.response);
  const work = workOf(step, status);
  return [
    ...(thought ? [{ id: `${id}:reasoning`, type: "reasoning", status, summary: [thought] }] : []),
    ...(words ? [{ id: `${id}:text`, type: "agentMessage", status, text: words }] : []),
    ...(work ? [{ id, status, ...work }] : []),
  ];
}

type Work = Omit<TurnItem, "id">;

const toolCall = (tool: string, args: Fields, more: Fields = {}): Work => ({
  type: "dynamicToolCall",
  tool,
  arguments: args,
  ...more,
});

/** The one thing that a step does. */
function workOf(step: Fields, status: string): Work | undefined {
  const hasFailed = status === "failed";
  const call = stepCall(step);
  const result = zundraSearchOutput(step);
  const found = result && { result };
  const { runCommand, viewFile, searchWeb, readUrlContent, viewContentChunk, askQuestion } = step;
  const tool = textOf(call.name);
  if (tool) {
    const args = parsed(call.argumentsJson);
    // One that hasn't ended is known by its arguments alone.
    const run = { commandLine: args.CommandLine, cwd: args.Cwd, ...within(step, "runCommand") };
    return toolCall(tool, args, {
      callId: call.id,
      ...found,
      ...(hasFailed && { error: "Zundra could not complete this action." }),
      ...(tool === "run_command" && commandOf(run, hasFailed)),
    });
  }
  const { taskBoundary, finish } = step;
  if (isRecord(runCommand)) return commandOf(runCommand, hasFailed);
  if (isRecord(viewFile)) return fileRead(viewFile);
  if (isRecord(searchWeb)) {
    const { query, summary, webDocuments } = searchWeb;
    const sources = recordsIn(webDocuments).map(({ url, title }) => ({ url, title }));
    return toolCall("web_search", { query }, { mediaResult: { query, text: summary, sources } });
  }
  if (isRecord(readUrlContent)) {
    return toolCall("read_url_content", { url: readUrlContent.url }, found);
  }
  if (isRecord(viewContentChunk)) {
    const { documentId, position } = viewContentChunk;
    return toolCall("view_content_chunk", { document_id: documentId, position }, found);
  }
  if (isRecord(askQuestion)) {
    const questions = recordsIn(askQuestion.questions).map(readQuestion);
    return toolCall("ask_question", askQuestion, questions.length > 0 ? { questions } : {});
  }
  if (isRecord(taskBoundary)) {
    const { taskName, taskStatus, taskSummary, mode } = taskBoundary;
    const texts = { TaskName: textOf(taskName), TaskStatus: textOf(taskStatus) };
    return toolCall("task_boundary", { ...texts, TaskSummary: textOf(taskSummary), Mode: mode });
  }
  if (isRecord(finish) && textOf(finish.result)) {
    return { type: "agentMessage", text: textOf(finish.result) };
  }
  return hasFailed && step.error
    ? { type: "agentError", error: "Zundra could not complete this part of the task." }
    : undefined;
}

function parsed(json: unknown): Fields {
  try {
    const value: unknown = JSON.parse(textOf(json));
    return isRecord(value) ? value : {};
  } catch {
    return {};
  }
}

const firstOf = (fields: Fields, names: readonly string[]): string =>
  names.map((name) => fields[name]).find((value): value is string => typeof value === "string") ??
  "";

function commandOutput(run: Fields): string {
  const output = within(run, "combinedOutput");
  const told = firstOf(output, ["full", "truncated"]);
  return told || firstOf(run, ["stdout", "stdoutBuffer"]);
}

function commandOf(run: Fields, hasFailed: boolean): Work {
  const { userRejected, cwd, exitCode } = run;
  return {
    type: "commandExecution",
    command: firstOf(run, ["commandLine", "proposedCommandLine", "command"]),
    ...(Boolean(userRejected) && { status: "declined" }),
    ...(typeof cwd === "string" && { cwd }),
    aggregatedOutput: commandOutput(run),
    ...(typeof exitCode === "number" && { exitCode }),
    ...(hasFailed && { error: "The command did not complete successfully." }),
  };
}

function fileRead({ absolutePathUri, content, startLine, endLine, skillName }: Fields): Work {
  const path = textOf(absolutePathUri);
  const text = textOf(content);
  const args = { AbsolutePath: path, StartLine: startLine, EndLine: endLine };
  const isSkill = /(?:^|[/\\])SKILL\.md$/.test(path);
  return toolCall("view_file", args, {
    result: { content: [{ type: "text", text }] },
    readSnapshot: { content: text, startLine, endLine },
    ...(isSkill && {
      skillReference: {
        name: textOf(skillName) || "Skill",
        readPath: path,
        filePath: path,
        relativePath: "SKILL.md",
        readSnapshot: true,
      },
    }),
  });
}

const first = (fields: Fields, names: readonly string[]) =>
  names.map((name) => fields[name]).find((value) => value !== undefined && value !== null);

/** A question that the agent has asked, with what the user answered. */
function readQuestion(asked: Fields, index: number): Fields {
  const listed = Array.isArray(asked.options) ? (asked.options as unknown[]) : [];
  const options = listed.map((option) => {
    const { id, label, text } = isRecord(option) ? option : { label: option };
    return { ...(id !== undefined && { id }), label: textOf(label) || textOf(text) };
  });
  const written = trimmedText(first(asked, ["writeInResponse", "write_in_response"]));
  const chosen = first(asked, ["selectedOptionIds", "selected_option_ids"]);
  const labels = (Array.isArray(chosen) ? chosen : []).map(
    (id: unknown) => options.find((option) => option.id === id)?.label ?? String(id),
  );
  return {
    id: `q${index}`,
    question: textOf(asked.question),
    multiSelect: first(asked, ["isMultiSelect", "is_multi_select"]) === true,
    options,
    answers: written ? [written] : labels,
    ...(Boolean(asked.skipped) && { skipped: true }),
  };
}
