import { expect, test } from "vitest";
import { commandLineText } from "./command-line.ts";

test.each([
  [["bash", "-lc", "ls -la "], "ls -la"],
  [
    [String.raw`C:\WINDOWS\System32\WindowsPowerShell\v1.0\powershell.exe`, "-Command", "dir"],
    "dir",
  ],
  [String.raw`"C:\Program Files\PowerShell\7\pwsh.exe" -Command 'dir'`, "dir"],
  [["git", "commit", "-m"], "git commit -m"],
  ["/usr/bin/env zsh -c 'echo '\\''hi'\\'''", "echo 'hi'"],
  ['/bin/sh -c "echo \\"$HOME\\""', 'echo "$HOME"'],
  [
    String.raw`/bin/bash -lc "awk '{print "'$1}'"' beds.txt | sort"`,
    "awk '{print $1}' beds.txt | sort",
  ],
  ["bash -c 'ls' 'rm -rf /'", "'ls' 'rm -rf /'"],
  ["/tmp/bash -c ls", "/tmp/bash -c ls"],
  [["/run/lock/bash", "-c", "ls"], "/run/lock/bash -c ls"],
  ["/usr/local/bin/bash -c ls", "/usr/local/bin/bash -c ls"],
  [
    String.raw`C:\Windows\Temp\powershell.exe -Command dir`,
    String.raw`C:\Windows\Temp\powershell.exe -Command dir`,
  ],
  ["/usr/../tmp/bash -c ls", "/usr/../tmp/bash -c ls"],
  ["pwsh -ExecutionPolicy Bypass", "pwsh -ExecutionPolicy Bypass"],
])("the command %j reads %j", (command, text) => {
  expect(commandLineText(command)).toBe(text);
});
