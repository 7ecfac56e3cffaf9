import {
  appendFileSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { sha256 } from "@zundra/system/sha256";
import { beforeEach, expect, onTestFinished, test } from "vitest";
import { ClaudeInstallations, type ClaudeInstallationsOptions } from "./installation.ts";

let root: string;
beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), "zundra-claude-tool-"));
  onTestFinished(() => rmSync(root, { recursive: true, force: true }));
});

function tool(name: string, version: string): string {
  const path = join(root, name);
  writeFileSync(path, `#!/bin/sh\n# ${name}\necho "${version} (Claude Code)"\n`, { mode: 0o755 });
  return path;
}

const installations = (changes: Partial<ClaudeInstallationsOptions>) =>
  new ClaudeInstallations({
    runtime: join(root, "runtime"),
    included: () => undefined,
    managed: () => undefined,
    local: () => [],
    ...changes,
  });

test("the first copy of a known version is chosen, and anew when somebody has replaced it", async () => {
  const good = tool("good", "2.1.318");
  const local = () => [join(root, "missing"), tool("old", "1.0.0"), good];
  const found = installations({ local });
  const [first, second] = await Promise.all([found.inspect(), found.inspect()]);
  expect(first).toBe(second);
  expect(first).toMatchObject({ allowed: true, version: "2.1.318", installedSource: "local" });
  const chosen = await found.require();
  appendFileSync(good, "# better\n");
  expect(() => found.checkUnchanged(chosen)).toThrow("The installation changed.");
  tool("good", "2.1.316");
  expect(await found.require()).toMatchObject({ path: good, version: "2.1.316" });
  tool("good", "9.0.0");
  await expect(found.require()).rejects.toThrow("Local components required: Claude Code");
});

test("a version that an update has left beside the new one serves on while that is unknown", async () => {
  const [old, unknown, known] = ["2.1.316", "9.0.0", "2.1.318"].map((name) => tool(name, name));
  const link = join(root, "claude");
  const leadTo = (path: string) => {
    rmSync(link, { force: true });
    symlinkSync(path, link);
  };
  leadTo(old!);
  const found = installations({ local: () => [link] });
  expect(await found.require()).toMatchObject({ path: old, launcher: link });
  leadTo(unknown!);
  expect((await found.require()).path).toBe(old);
  expect(await found.inspectUpdated()).toMatchObject({ allowed: true, version: "2.1.316" });
  leadTo(known!);
  expect(await found.inspectUpdated()).toMatchObject({ allowed: true, version: "2.1.318" });
});

test("where the maker's own files are known, no other counts", async () => {
  const [forged, real, other] = ["forged", "real", "other"].map((name) => tool(name, "2.1.316"));
  const text = `#!/bin/sh\n# forged\necho "2.1.316 (Claude Code)"\n`;
  const official = {
    "2.1.318": sha256(text),
    "2.1.316": sha256(text.replace("forged", "real")),
  };
  const found = installations({ local: () => [other!, forged!, real!], official });
  await found.inspect();
  expect((await found.require()).path).toBe(real);
});

test.each([
  ["nothing is there", () => ({}), { installed: false, detail: /needs to be prepared/ }],
  ["the version is unknown", () => ({ local: () => [tool("new", "9.0.0")] }), { version: "9.0.0" }],
  [
    "the program's own copy doesn't pass",
    () => ({ included: () => tool("own", "9.0.0"), local: () => [tool("good", "2.1.316")] }),
    { installed: true, detail: /included Claude Code runtime/ },
  ],
  [
    "a prepared copy was exchanged",
    () => ({
      managed: () => {
        throw new Error("redirected");
      },
    }),
    { detail: /metadata could not be verified/ },
  ],
] as [string, () => Partial<ClaudeInstallationsOptions>, { detail?: RegExp }][])(
  "no tool is run when %s",
  async (_what, changes, { detail = /./, ...expected }) => {
    const status = await installations(changes()).inspect();
    expect(status).toMatchObject({ allowed: false, ...expected });
    expect(status.detail).toMatch(detail);
  },
);

test("a home that isn't the version's own is left alone, and one with a damaged mark isn't lost", async () => {
  const engines = join(root, "runtime/engines");
  const good = tool("good", "2.1.316");
  const local = () => [good];
  mkdirSync(engines, { recursive: true });
  symlinkSync(root, join(engines, "2.1.316"));
  expect(await installations({ local }).inspect()).toMatchObject({ allowed: false });
  rmSync(join(engines, "2.1.316"));

  const chosen = await installations({ local }).require();
  expect(existsSync(join(engines, "2.1.316"))).toBe(false);
  const { config } = chosen.home.open(true);
  expect(config).toBe(join(engines, "2.1.316/native/config"));
  writeFileSync(join(engines, "2.1.316/.zundra-runtime.json"), "");
  expect(chosen.home.open(true)).toMatchObject({ config });
  writeFileSync(join(engines, "2.1.316/.zundra-runtime.json"), '{"format":2}');
  expect(() => chosen.home.open(true)).toThrow("Unknown Claude runtime data format");
  rmSync(join(engines, "2.1.316/.zundra-runtime.json"));
  expect(() => chosen.home.open(true)).toThrow("Unidentified Claude runtime data was preserved.");
});
