import { chmodSync, mkdirSync, symlinkSync, writeFileSync } from "node:fs";
import { dirname, join, relative } from "node:path";
import { afterEach, expect, it, vi } from "vitest";
import { codexRuntimeEntrypoint, localAgentCandidates } from "./local-agents.ts";
import { temporaryFolder } from "./testing/package-fixtures.ts";

afterEach(() => vi.unstubAllEnvs());

function executable(...path: string[]): string {
  const file = join(...path);
  mkdirSync(dirname(file), { recursive: true });
  writeFileSync(file, "");
  chmodSync(file, 0o755);
  return file;
}

it("finds a Codex launcher once, and the tool in the package that it belongs to", () => {
  const home = temporaryFolder();
  const bin = join(home, "bin");
  const packages = join(home, "store", "@openai");
  const launcher = executable(packages, "codex", "bin", "codex.js");
  const build = `codex-${process.platform}-${process.arch}`;
  const tool = executable(packages, build, codexRuntimeEntrypoint() ?? "");
  mkdirSync(bin);
  symlinkSync(launcher, join(bin, "codex"));
  writeFileSync(join(home, "codex"), "not executable");
  vi.stubEnv("HOME", home);
  vi.stubEnv("PATH", [bin, home, "", bin].join(":"));
  const found = localAgentCandidates("codex").filter((path) => path.startsWith(home));
  expect(found).toEqual([join(bin, "codex"), tool]);
});

it("names a tool beside the program by its whole path, since it may run elsewhere", () => {
  const tool = executable(temporaryFolder(), "agy");
  vi.stubEnv("PATH", relative(process.cwd(), dirname(tool)));
  expect(localAgentCandidates("agy")).toContain(tool);
});

it("knows where each system's Codex package keeps the tool", () => {
  expect(codexRuntimeEntrypoint("linux", "x64")).toBe("vendor/x86_64-unknown-linux-musl/bin/codex");
  expect(codexRuntimeEntrypoint("win32", "arm64")).toMatch(/\/codex\.exe$/);
  expect(codexRuntimeEntrypoint("linux", "mips")).toBeUndefined();
});
