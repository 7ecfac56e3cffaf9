import type { ClaudeStart } from "../claude-process.ts";

/** What the program's script may use: what it hears, and how it speaks. */
const speech = `
  const print = (text) => process.stdout.write(text + "\\n");
  const say = (message) => print(JSON.stringify(message));
  const begin = (subtype = "success") =>
    say({ type: "control_response", response: { subtype, request_id: "zundra_initialize" } });
  const result = (more) => say({ type: "result", subtype: "success", result: "Done.", ...more });
  let onMessage = () => {};
  let onAnswer = () => {};
  require("readline")
    .createInterface({ input: process.stdin })
    .on("line", (line) => {
      const message = JSON.parse(line);
      if (message.type === "user") onMessage(message);
      if (message.type === "control_response") onAnswer(message.response);
    })
    .on("close", () => setTimeout(() => process.exit(0)));
`;

/** A program that speaks like Claude Code, for what the real one never says. */
export const fakeClaude = (script: string): ClaudeStart => ({
  path: process.execPath,
  args: ["-e", speech + script],
  cwd: process.cwd(),
  env: {},
});
