/** One of the program's own tools. */
export interface OfferedTool {
  name: string;
  description: string;
  /** As a JSON schema. */
  inputSchema: unknown;
}

/** A call of the running turn. "list_tools" and "call" are tools of the namespace itself. */
export interface OwnToolCall {
  chatId: string;
  turnId: string;
  callId: string;
  tool: string;
  arguments: unknown;
}

export interface OwnToolResult {
  success: boolean;
  contentItems: ({ type: "inputText"; text: string } | { type: "inputImage"; imageUrl: string })[];
}

/** The program's own tools, for a tool that calls them through its own line. `tools/` gives it. */
export interface CodexTools {
  /** What a new thread is told of; later ones are found through "list_tools". */
  offered: () => readonly OfferedTool[];
  /** What the agent must know to work together with other chats. */
  instructions?: string;
  /** Asks the user where that is needed. A failure refuses the call. */
  call: (call: OwnToolCall) => Promise<OwnToolResult>;
}
