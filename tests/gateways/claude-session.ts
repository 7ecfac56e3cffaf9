import { readJsonLines } from "@zundra/system/json-lines";
import { launch } from "@zundra/system/owned-process";
import { claudeEnvironment, realClaude } from "../real-claude.ts";

interface ClaudeMessage {
  type: string;
  request_id?: string;
  request?: { tool_name: string; input: unknown };
  message?: { content: { type: string; [more: string]: unknown }[] };
  result?: string;
  is_error?: boolean;
}

export interface ClaudeTurn {
  result: string | undefined;
  isError: boolean | undefined;
  /** Tools that it asked permission for. */
  asked: string[];
  messages: ClaudeMessage[];
}

/** The real Claude Code in a folder, with a home of its own that outlasts each run. */
export function openClaude(address: string, cwd: string) {
  const env = {
    ...claudeEnvironment(address),
    ANTHROPIC_CUSTOM_HEADERS: "X-Zundra-Search-Owner: owner",
  };
  const session = crypto.randomUUID();
  let hasBegun = false;

  /** Starts the tool for one turn, and allows all that it asks for. */
  return async (prompt: string, ...more: string[]): Promise<ClaudeTurn> => {
    const args = [
      "--print",
      "--verbose",
      "--input-format=stream-json",
      "--output-format=stream-json",
      "--permission-prompt-tool=stdio",
      "--setting-sources=",
      "--model=gemini-4-neon",
      `--${hasBegun ? "resume" : "session-id"}=${session}`,
      "--strict-mcp-config",
      ...more,
    ];
    hasBegun = true;
    const { executable } = await realClaude();
    const claude = launch(executable, args, { cwd, env });
    claude.stderr.resume();
    const say = (message: object) => claude.stdin.write(`${JSON.stringify(message)}\n`);
    const turn: ClaudeTurn = { result: undefined, isError: undefined, asked: [], messages: [] };
    say({ type: "user", message: { role: "user", content: prompt } });
    await readJsonLines(claude.stdout, {
      maximumBytes: 2 ** 26,
      onValue: (value) => {
        const message = value as ClaudeMessage;
        turn.messages.push(message);
        if (message.type === "result") {
          Object.assign(turn, { result: message.result, isError: message.is_error });
          claude.stdin.end();
        }
        if (message.type !== "control_request") return;
        turn.asked.push(message.request!.tool_name);
        const response = { behavior: "allow", updatedInput: message.request!.input };
        const { request_id } = message;
        say({ type: "control_response", response: { subtype: "success", request_id, response } });
      },
    });
    await claude.stop();
    return turn;
  };
}
