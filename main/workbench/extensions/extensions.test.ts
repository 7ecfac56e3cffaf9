import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { DamagedFileError } from "@zundra/system/damaged-file";
import { parse } from "smol-toml";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { Extensions, noCodexHomes } from "./extensions.ts";
import { parseSkillFrontmatter } from "./skill-list.ts";

let root: string;
let isAtWork: boolean;
let asked: string[];
let extensions: Extensions;

const onProblem = (error: unknown) => expect.fail(String(error));

beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), "zundra-extensions-"));
  isAtWork = false;
  asked = [];
  const homes = {
    ...noCodexHomes(root),
    askCodex: (line: string, method: string) => Promise.resolve(asked.push(`${line} ${method}`)),
  };
  extensions = new Extensions({ root, codex: () => homes, isAtWork: () => isAtWork, onProblem });
});
afterEach(() => rmSync(root, { recursive: true, force: true }));

const pathOf = (...names: string[]) => join(root, ...names);
const names = () => extensions.effectiveSharedSkills().map(({ path }) => path.split("/").at(-1));

test("a server is saved, told to the tools, and keeps its secrets when it is edited", () => {
  extensions.addMcp({ name: "local", command: "serve", args: ['a"b'], env: { KEY: "1" } });
  extensions.addMcp({ name: "remote", url: "https://example.com/mcp", headers: { "X-Key": "2" } });
  extensions.addMcp({ name: "local", command: "serve2", preserveEnv: true });
  expect(readFileSync(pathOf("mcp.toml"), "utf8")).toBe(
    [
      "[mcp_servers.local]",
      "enabled = true",
      'default_tools_approval_mode = "prompt"',
      'command = "serve2"',
      "args = []",
      "[mcp_servers.local.env]",
      '"KEY" = "1"',
      "",
      "[mcp_servers.remote]",
      "enabled = true",
      'default_tools_approval_mode = "prompt"',
      'url = "https://example.com/mcp"',
      "[mcp_servers.remote.http_headers]",
      '"X-Key" = "2"',
      "",
    ].join("\n"),
  );
  expect(asked).toContain("codex config/mcpServer/reload");

  const headersAt = (url: string) => {
    extensions.addMcp({ name: "remote", url, preserveHeaders: true });
    return extensions.servers.read().remote?.headers;
  };
  expect(headersAt("https://example.com/v2")).toEqual({ "X-Key": "2" });
  expect(headersAt("https://elsewhere.example/v2")).toBeUndefined();
});

test("whatever a server's arguments hold, the tools can read their configuration", () => {
  const args = ["\u007f\u0000\u0085", "half \ud800", "whole \u{1f35b}", String.raw`\ud800`];
  extensions.addMcp({ name: "odd", command: "serve", args });
  const { mcp_servers: servers } = parse(readFileSync(pathOf("mcp.toml"), "utf8"));
  expect(servers).toMatchObject({ odd: { args: args.with(1, "half \ufffd") } });
});

test.each([
  [{ name: "a.b", command: "x" }, "Use only letters"],
  [{ name: "prototype", command: "x" }, "Use only letters"],
  [{ name: "zundra_tools_2", command: "x" }, "reserved"],
  [{ name: "a" }, "Enter a command or an HTTPS URL."],
  [{ name: "a", url: "http://example.com" }, "must use HTTPS"],
  [{ name: "a", url: "https://example.com", headers: { Host: "b" } }, "MCP headers"],
])("%j is refused, and nothing changes", (input, message) => {
  expect(() => extensions.addMcp(input)).toThrow(message);
  expect(existsSync(pathOf("mcp-servers.json"))).toBe(false);
});

test.each([
  ["mcp-servers.json", '{"a":{"name":"a","command":"x","env":{"A":1}}}'],
  ["mcp-servers.json", '{"a b":{"name":"a b","command":"x"}}'],
  ["shared-skills.json", "{ half"],
])("a damaged %s is kept aside; its place takes what is there and what comes", (name, text) => {
  mkdirSync(pathOf("imported-skills/weeding"), { recursive: true });
  writeFileSync(pathOf("imported-skills/weeding/SKILL.md"), "text");
  writeFileSync(pathOf(name), text);
  const kept: string[] = [];
  const damaged = new Extensions({
    root,
    codex: () => noCodexHomes(root),
    isAtWork: () => false,
    onProblem: (problem) => kept.push(readFileSync((problem as DamagedFileError).keptAs, "utf8")),
  });
  damaged.addMcp({ name: "new", command: "x" });
  expect(Object.keys(damaged.effectiveMcpServers())).toEqual(["new"]);
  expect(names()).toContain("weeding");
  expect(kept).toEqual([text]);
});

test("a sign-in goes to the address that it was made for, and to no other server of its name", () => {
  const home = pathOf("runtime/codex");
  mkdirSync(home, { recursive: true });
  const credential = { server_name: "notes", server_url: "https://Notes.example/mcp/" };
  const fresh = { ...credential, access_token: "secret", expires_at: Date.now() + 60_000 };
  const old = { ...credential, access_token: "old", expires_at: 1 };
  writeFileSync(join(home, ".credentials.json"), JSON.stringify({ a: old, b: fresh }));
  extensions.addMcp({ name: "notes", url: "https://notes.example/mcp?x=1" });
  expect(extensions.effectiveMcpServers().notes?.headers).toEqual({
    Authorization: "Bearer secret",
  });
  extensions.addMcp({ name: "notes", url: "https://elsewhere.example/mcp" });
  expect(extensions.effectiveMcpServers().notes?.headers).toBeUndefined();
});

test("everybody gets the skills of the program, and what a user has changed in one stays", () => {
  extensions.curated.ensureCuratedExtensions();
  expect(names()).toContain("superpowers");
  expect(names()).not.toContain("firebase-fullstack");
  for (const { path } of extensions.effectiveSharedSkills()) {
    const { name, description } = parseSkillFrontmatter(path);
    expect([name, description?.length]).toEqual([path.split("/").at(-1), expect.any(Number)]);
  }
  const file = pathOf("builtin-skills/superpowers/SKILL.md");
  writeFileSync(file, "mine");
  extensions.setMcpEnabled("firebase", true);
  expect(names()).toContain("firebase-fullstack");
  expect(readFileSync(file, "utf8")).toBe("mine");
  extensions.setMcpEnabled("firebase", false);
  expect(names()).not.toContain("firebase-fullstack");
});

test.each([
  ["bundles of earlier versions go", `["firebase-suite","gcp-data-suite",7]`, `["firebase-suite"]`],
  ["what can't be read is kept, and holds up nothing", "[", "["],
])("in the list of installed bundles %s", (_, saved, kept) => {
  const list = pathOf("curated-plugins.json");
  writeFileSync(list, saved);
  extensions.curated.ensureCuratedExtensions();
  expect(names()).toContain("superpowers");
  expect(names().includes("firebase-fullstack")).toBe(saved.includes("firebase"));
  expect(readFileSync(list, "utf8")).toBe(kept);
});

test("a skill named like a shipped one is refused, and one that slipped in ends no chat", () => {
  extensions.curated.ensureCuratedExtensions();
  const folder = pathOf("pdf");
  mkdirSync(folder);
  writeFileSync(join(folder, "SKILL.md"), "text");
  expect(() => extensions.importSkill(folder)).toThrow("already exists");
  const list = pathOf("shared-skills.json");
  const listed = JSON.parse(readFileSync(list, "utf8")) as object[];
  writeFileSync(list, JSON.stringify([...listed, { path: folder, enabled: true }]));
  expect(names().filter((name) => name === "pdf")).toHaveLength(1);
});

test("removing a skill leaves the user's own folder, wherever the program was started", () => {
  const folder = pathOf("notes");
  mkdirSync(folder);
  writeFileSync(join(folder, "SKILL.md"), "text");
  writeFileSync(pathOf("shared-skills.json"), JSON.stringify([{ path: folder, enabled: true }]));
  vi.spyOn(process, "cwd").mockReturnValue(root);
  extensions.removeSkill(folder);
  expect(extensions.effectiveSharedSkills()).toEqual([]);
  expect(existsSync(join(folder, "SKILL.md"))).toBe(true);
});

test("a skill is copied in, switched off and on, and removed while nobody works", () => {
  const folder = pathOf("My skill.v2");
  mkdirSync(join(folder, ".git"), { recursive: true });
  writeFileSync(join(folder, "SKILL.md"), "text");
  const link = join(folder, "notes.md");
  symlinkSync(root, link);
  expect(() => extensions.importSkill(folder)).toThrow("lead out of its folder");
  rmSync(link);
  symlinkSync("SKILL.md", link);
  extensions.importSkill(folder);
  expect(readdirSync(pathOf("imported-skills"))).toEqual(["My-skill-v2"]);
  expect(readdirSync(pathOf("imported-skills/My-skill-v2"))).toEqual(["SKILL.md", "notes.md"]);
  expect(readFileSync(pathOf("imported-skills/My-skill-v2/notes.md"), "utf8")).toBe("text");
  expect(() => extensions.importSkill(folder)).toThrow("already exists");
  const copy = pathOf("imported-skills/My-skill-v2/SKILL.md");
  extensions.setSkillEnabled(copy, false);
  expect(extensions.effectiveSharedSkills()).toContainEqual({
    path: pathOf("imported-skills/My-skill-v2"),
    enabled: false,
  });
  isAtWork = true;
  expect(() => extensions.removeSkill(copy)).toThrow("Finish or stop active chats");
  isAtWork = false;
  extensions.removeSkill(copy);
  expect(existsSync(copy)).toBe(false);
  expect(existsSync(folder)).toBe(true);
  expect(() => extensions.removeSkill(pathOf("builtin-skills/superpowers"))).toThrow("Choose a");
});
