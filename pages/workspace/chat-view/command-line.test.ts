import { expect, test } from "vitest";
import { commandLineText } from "./command-line.ts";

test.each([
  [["bash", "-lc", "ls -la "], "ls -la"],
  [["C:\\Windows\\powershell.exe", "-Command", "dir"], "dir"],
  [["git", "commit", "-m"], "git commit -m"],
  ["/usr/bin/env zsh -c 'echo '\\''hi'\\'''", "echo 'hi'"],
  ['/bin/sh -c "echo \\"$HOME\\""', 'echo "$HOME"'],
  ["bash -c 'ls' 'rm -rf /'", "'ls' 'rm -rf /'"],
  ["/tmp/bash -c ls", "/tmp/bash -c ls"],
  ["/usr/../tmp/bash -c ls", "/usr/../tmp/bash -c ls"],
  ["pwsh -ExecutionPolicy Bypass", "pwsh -ExecutionPolicy Bypass"],
])("the command %j reads %j", (command, text) => {
  expect(commandLineText(command)).toBe(text);
});
