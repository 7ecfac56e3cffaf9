import {
  chmodSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { macControl } from "./mac-control.ts";
import { windowsControl } from "./windows-control.ts";

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "zundra-desktop-"));
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }));
});

function writeProgram(path: string, text: string): string {
  writeFileSync(path, `#!/bin/sh\n${text}\n`);
  chmodSync(path, 0o755);
  return path;
}

test.each([
  {
    does: `echo "{\\"said\\": \\"$1\\", \\"read\\": $(cat)}"`,
    gives: { said: "act", read: { a: 1 } },
  },
  { does: `echo '{"error": "unknown_command"}'; exit 1`, gives: { error: "unknown_command" } },
  { does: "exit 0", gives: {} },
  { does: "echo denied >&2; exit 2", gives: new Error("denied") },
  { does: "exit 2", gives: new Error("Helper exited (2)") },
  { does: "echo no", gives: new Error("Invalid JSON from computer-control helper.") },
])("a helper that does $does", async ({ does, gives }) => {
  const helper = writeProgram(join(folder, "helper"), does);
  const asked = macControl(() => helper).ask(["act"], { a: 1 });
  expect(await asked.catch((error: unknown) => error)).toEqual(gives);
});

test("a stop is felt at once, whatever the helper makes of it", async () => {
  const helper = writeProgram(join(folder, "helper"), `trap "" TERM; sleep 20 & wait; sleep 20`);
  const stop = new AbortController();
  const asked = macControl(() => helper).ask(["act"], undefined, stop.signal);
  setTimeout(() => stop.abort(), 50);
  const start = performance.now();
  await expect(asked).rejects.toThrow(/abort/i);
  expect(performance.now() - start).toBeLessThan(2000);
});

const sourceFile = join(import.meta.dirname, "../../resources/computer-use/computer-control.cs");

test("on Windows the helper is made once, by the system's own compiler", async () => {
  const tools = join(folder, "Microsoft.NET/Framework64/v4.0.30319");
  mkdirSync(join(tools, "WPF"), { recursive: true });
  const built = join(folder, "built");
  // The last but one argument names what is to be made.
  const compile = `
    echo x >> ${built}
    for word; do case "$word" in /out:*) out="\${word#/out:}";; esac; done
    printf '#!/bin/sh\\necho "{\\\\"host\\\\": $ZUNDRA_HOST_PID}"\\n' > "$out"
    chmod +x "$out"`;
  writeProgram(join(tools, "csc.exe"), compile);
  const runtimeFolder = join(folder, "runtime");
  const environment = { PATH: process.env.PATH, SYSTEMROOT: folder };
  const options = { sourceFile, runtimeFolder, environment };
  const control = windowsControl(options);
  const answers = await Promise.all([control.ask(["windows"]), control.ask(["windows"])]);
  expect(answers).toEqual([{ host: process.pid }, { host: process.pid }]);
  await windowsControl(options).ask(["windows"]);
  expect(readFileSync(built, "utf8")).toBe("x\n");
  expect(readdirSync(join(runtimeFolder, "computer-control-win32"))).toHaveLength(1);
});

test("whoever is stopped on Windows in the middle of a drag doesn't keep the mouse pressed", async () => {
  const asked = join(folder, "asked");
  const script = `echo "$ZUNDRA_WIN32_ARGS" >> ${asked}
    case "$ZUNDRA_WIN32_ARGS" in *act*) sleep 20;; esac`;
  writeProgram(join(folder, "powershell.exe"), script);
  const environment = { PATH: `${folder}:${process.env.PATH}`, SYSTEMROOT: folder };
  const control = windowsControl({ sourceFile, runtimeFolder: join(folder, "r"), environment });
  const stop = new AbortController();
  const dragging = control.ask(["act", "5"], { actions: [] }, stop.signal);
  await vi.waitFor(() => expect(existsSync(asked)).toBe(true));
  stop.abort();
  await expect(dragging).rejects.toThrow(/abort/i);
  expect(readFileSync(asked, "utf8")).toBe('["act","5"]\n["let-go"]\n');
});

test("where nothing can compile it, PowerShell runs the same text, which fits into a variable", async () => {
  const script = `printf '%s' "$ZUNDRA_WIN32_CS" > ${folder}/text; cat`;
  writeProgram(join(folder, "powershell.exe"), script);
  const environment = { PATH: `${folder}:${process.env.PATH}`, SYSTEMROOT: folder };
  const control = windowsControl({ sourceFile, runtimeFolder: join(folder, "r"), environment });
  expect(await control.ask(["act", "5"], { actions: [] })).toEqual({ actions: [] });
  expect(existsSync(join(folder, "text"))).toBe(true);
  expect(readFileSync(join(folder, "text"), "utf8").length).toBeLessThan(32_000);
});
