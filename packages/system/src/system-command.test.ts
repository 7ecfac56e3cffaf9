import { afterEach, expect, test, vi } from "vitest";
import { runSystemCommand } from "./system-command.ts";

afterEach(() => void vi.unstubAllEnvs());

test("a tool of the system isn't told where another PowerShell has its modules", () => {
  vi.stubEnv("PSModulePath", "/modules/of/7");
  const script = "console.log(process.env.PSModulePath, process.env.MORE)";
  const { output } = runSystemCommand(process.execPath, ["-e", script], {
    variables: { MORE: "more" },
  });
  expect(output).toBe("undefined more\n");
});
