import { execFileSync } from "node:child_process";
import { once } from "node:events";
import {
  appendFileSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from "node:fs";
import { createServer as createHttpServer } from "node:http";
import { type AddressInfo, createServer, type Server } from "node:net";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { Extensions, noCodexHomes } from "../extensions.ts";

let root: string;
let extensions: Extensions;
const onProblem = (error: unknown) => expect.fail(String(error));

beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), "zundra-plugins-"));
  const codex = () => noCodexHomes(root);
  extensions = new Extensions({ root, codex, isAtWork: () => false, onProblem });
});
afterEach(() => rmSync(root, { recursive: true, force: true }));

const given = (...names: string[]) => join(root, "given", ...names);

/** Writes files below a folder: what is no text becomes JSON. */
function files(contents: Record<string, unknown>): string {
  for (const [name, content] of Object.entries(contents)) {
    mkdirSync(dirname(given(name)), { recursive: true });
    writeFileSync(given(name), typeof content === "string" ? content : JSON.stringify(content));
  }
  return given();
}

const skill = (name: string) => `---\nname: ${name}\ndescription: About ${name}.\n---\n`;
const plugins = () => extensions.plugins.list().flatMap((marketplace) => marketplace.plugins);
const skillNames = () => extensions.pluginSkills().map(({ name }) => name);

async function installAll(): Promise<void> {
  for (const { id, marketplacePath = "" } of plugins()) {
    await extensions.installPlugin(id, marketplacePath);
  }
}

test("a folder with only a SKILL.md becomes one plugin", async () => {
  await extensions.addMarketplace(files({ "SKILL.md": skill("plums") }));
  expect(plugins()).toMatchObject([
    { name: "given", interface: { shortDescription: "1 skill(s)" }, installed: false },
  ]);
  await installAll();
  expect(skillNames()).toEqual(["plums"]);
});

test("of a marketplace stays what lies in it and can be used", async () => {
  symlinkSync(root, join(files({ "marketplace.json": "" }), "away"));
  const sources = {
    here: "./here",
    twice: "here",
    out: "..",
    linked: "./away",
    web: { source: "github", repo: "a/b" },
    empty: "./empty",
    constructor: { path: "./own" },
  };
  await extensions.addMarketplace(
    files({
      "marketplace.json": {
        plugins: [
          null,
          7,
          ...Object.entries(sources).map(([name, source]) => ({ name, source })),
          { name: "here", source: "./own", description: "Comes too late" },
        ],
      },
      "here/skills/a/SKILL.md": skill("a"),
      "own/.mcp.json": { constructor: { command: "x" }, mine: { command: "x" } },
      "empty/commands/a.md": "text",
    }),
  );
  expect(plugins().map(({ name, availability, brings }) => [name, availability, !brings])).toEqual([
    ["here", undefined, false],
    ["twice", undefined, false],
    // Nobody knows yet what it brings.
    ["web", undefined, true],
    ["empty", "NOTHING", false],
    ["constructor", undefined, false],
  ]);
  expect(plugins().at(-1)?.brings?.servers).toEqual([{ name: "mine", command: "x", args: [] }]);
});

test.each([
  [{}, "Choose a local marketplace folder"],
  [{ "marketplace.json": { plugins: {} } }, "Choose a local marketplace folder"],
  [{ "marketplace.json": "[" }, "marketplace.json couldn't be loaded"],
  [{ ".mcp.json": { a: { command: "x", url: "https://example.com" } } }, "Choose a local"],
])("%j is no marketplace", async (contents, message) => {
  mkdirSync(given());
  await expect(extensions.addMarketplace(files(contents))).rejects.toThrow(message);
  expect(plugins()).toEqual([]);
});

test.each(["", "relative", "http://example.com/a", "/nowhere", "https://", "ext::sh -c x"])(
  "nothing is fetched from %j",
  (source) => expect(extensions.addMarketplace(source)).rejects.toThrow("Choose a local"),
);

test("two plugins keep their skills of one name", async () => {
  const plugins = ["discord", "telegram"].map((name) => ({ name, source: `./${name}` }));
  await extensions.addMarketplace(
    files({
      "marketplace.json": { plugins },
      "discord/skills/access/SKILL.md": skill("access"),
      "telegram/skills/access/SKILL.md": skill("access"),
    }),
  );
  await installAll();
  expect(skillNames()).toEqual(["access", "telegram-access"]);
  const [, renamed] = extensions.pluginSkills();
  const text = readFileSync(join(renamed?.path ?? "", "SKILL.md"), "utf8");
  expect(text).toMatch(/name: "?telegram-access/);
});

test("a server waits for what only the user has, and nobody else fills it in", async () => {
  const headers = { Authorization: "Bearer ${TOKEN}" };
  const servers = {
    remote: { url: "https://example.com/mcp", headers },
    local: { command: "x", args: ["-e", "KEY=${KEY}", "${PORT:-80}"], env: { B: "${KEY}" } },
  };
  await extensions.addMarketplace(files({ ".mcp.json": servers }));
  expect(plugins()[0]?.brings?.servers.map(({ needs }) => needs)).toEqual([["TOKEN"], ["KEY"]]);
  await installAll();
  expect(extensions.allServers()).toEqual({
    remote: { name: "remote", url: "https://example.com", enabled: false },
    local: { name: "local", command: "x", args: [], enabled: false },
  });
  expect(extensions.waitingServers()).toMatchObject([
    { name: "remote", headers, needs: ["TOKEN"] },
    { name: "local", args: ["-e", "KEY=${KEY}", "80"], needs: ["KEY"] },
  ]);
  extensions.addMcp({ ...servers.remote, name: "remote", headers: { Authorization: "Bearer a" } });
  expect(extensions.waitingServers().map(({ name }) => name)).toEqual(["local"]);
});

test("servers get whole paths", async () => {
  const servers = {
    local: {
      command: "./run.sh",
      args: ["${CLAUDE_PLUGIN_ROOT}/b.txt", "a.txt", "stdio", 7],
      cwd: "data",
      env: { HERE: "${PLUGIN_ROOT}", "a b": "c" },
    },
    remote: {
      serverUrl: "https://example.com/mcp",
      headers: { "X-Own": "1" },
      enabled: false,
    },
    plain: { url: "http://example.com" },
    zundra_tools: { command: "x" },
  };
  const shown = { "data/run.sh": "", "data/a.txt": "", ".mcp.json": { mcpServers: servers } };
  await extensions.addMarketplace(files(shown));
  const [{ brings } = {}] = plugins();
  await installAll();
  const { local, remote, ...others } = extensions.allServers();
  const folder = local?.env?.HERE ?? "";
  expect(existsSync(local?.command ?? "")).toBe(true);
  expect(local).toEqual({
    name: "local",
    command: join(folder, "data/run.sh"),
    args: [join(folder, "b.txt"), join(folder, "data/a.txt"), "stdio"],
    cwd: join(folder, "data"),
    env: { HERE: folder },
  });
  expect(remote).toMatchObject({ headers: { "X-Own": "1" }, enabled: false });
  expect(others).toEqual({});
  // What the user has read is what runs.
  const { command, args, env } = local ?? {};
  expect(brings?.servers[0]).toEqual({ name: "local", command, args, env });
});

test("only what the user has read is installed, and later changes stay away", async () => {
  await extensions.addMarketplace(files({ ".mcp.json": { a: { command: "one" } } }));
  const commands = () => Object.values(extensions.allServers()).map(({ command }) => command);
  files({ ".mcp.json": { a: { command: "two" } } });
  await expect(installAll()).rejects.toThrow("This plugin has changed");
  expect(commands()).toEqual([]);
  await installAll();
  files({ ".mcp.json": { a: { command: "three" } } });
  expect(commands()).toEqual(["two"]);

  rmSync(given(), { recursive: true });
  expect(commands()).toEqual(["two"]);
  const [marketplace] = extensions.plugins.list(await extensions.plugins.lostFolders());
  expect(marketplace?.plugins).toMatchObject([{ installed: true, availability: "GONE" }]);
  await extensions.uninstallPlugin(plugins()[0]?.id ?? "");
  await expect(installAll()).rejects.toThrow("Choose a");
});

test("a saved server and a saved skill hold before a plugin's", async () => {
  extensions.addMcp({ name: "same", command: "mine" });
  const contents = { "skills/pdf/SKILL.md": skill("pdf"), ".mcp.json": { same: { command: "x" } } };
  await extensions.addMarketplace(files(contents));
  await installAll();
  expect(extensions.allServers().same?.command).toBe("mine");
  expect(skillNames()).toEqual([]);
});

test("after a plugin is removed everything is as before, but for what has changed since", async () => {
  await extensions.addMarketplace(
    files({ "skills/a/SKILL.md": skill("a"), "notes.txt": "as made" }),
  );
  await installAll();
  const [{ path } = { path: "" }] = extensions.pluginSkills();
  extensions.setSkillEnabled(path, false);
  expect(extensions.effectiveSharedSkills()).toContainEqual(
    expect.objectContaining({ path, enabled: false }),
  );
  const own = join(path, "../../files/notes.txt");
  appendFileSync(own, ", and mine");
  // As of a file that was unpacked.
  utimesSync(own, 1, 1);
  await extensions.removeMarketplace("given");

  expect(extensions.pluginSkills()).toEqual([]);
  expect(readdirSync(join(root, "custom-plugins"))).toEqual([]);
  expect(readFileSync(join(root, "disabled-plugin-skills.json"), "utf8")).toBe("[]");
  const [saved = ""] = readdirSync(join(root, "saved-plugins"));
  expect(readdirSync(join(root, "saved-plugins", saved), { recursive: true })).toEqual([
    "files",
    "files/notes.txt",
  ]);
  expect(existsSync(given("notes.txt"))).toBe(true);
});

test("skills of a plugin may share a folder, but not lead in circles", async () => {
  const contents = { "skills/a/SKILL.md": skill("a"), "shared/x.md": "both" };
  symlinkSync("../../shared", join(files(contents), "skills/a/notes"));
  await extensions.addMarketplace(given());
  await installAll();
  const [{ path } = { path: "" }] = extensions.pluginSkills();
  expect(readFileSync(join(path, "notes/x.md"), "utf8")).toBe("both");
  await extensions.uninstallPlugin(plugins()[0]?.id ?? "");
  symlinkSync(".", given("skills/a/self"));
  await expect(installAll()).rejects.toThrow("links that lead out");
});

test("what the user agrees to is installed, whatever another plugin is called", async () => {
  const offer = (...names: string[]) =>
    extensions.addMarketplace(
      files({
        "marketplace.json": { plugins: names.map((name) => ({ name, source: `./${name}` })) },
        ...Object.fromEntries(names.map((name) => [`${name}/SKILL.md`, skill(name)])),
      }),
    );
  await offer("good");
  const id = plugins()[0]?.id ?? "";
  await offer(id, "good");
  await extensions.installPlugin(id, given());
  expect(skillNames()).toEqual(["good"]);
});

/** Answers git in the place of the web. */
async function serveRepositories(server: Server): Promise<void> {
  await once(server.listen(0, "127.0.0.1"), "listening");
  const { port } = server.address() as AddressInfo;
  onTestFinished(() => void server.close());
  onTestFinished(() => void vi.unstubAllEnvs());
  vi.stubEnv("GIT_CONFIG_COUNT", "1");
  vi.stubEnv("GIT_CONFIG_KEY_0", `url.http://127.0.0.1:${port}/.insteadOf`);
  vi.stubEnv("GIT_CONFIG_VALUE_0", "https://git.example.com/");
}
const address = "https://git.example.com/plums";

test("nobody is asked for a repository's password", async () => {
  const headers = { "WWW-Authenticate": "Basic" };
  await serveRepositories(createHttpServer((_, answer) => answer.writeHead(401, headers).end()));
  const asked = join(root, "asked");
  const window = join(root, "ask");
  writeFileSync(window, `#!/bin/sh\ntouch ${asked}`, { mode: 0o755 });
  vi.stubEnv("SSH_ASKPASS", window);
  await expect(extensions.addMarketplace(address)).rejects.toThrow("loaded: Sign-in required");
  expect(existsSync(asked)).toBe(false);
});

test("a repository that never comes holds nobody up, and can be called off", async () => {
  const silent = createServer(() => {});
  await serveRepositories(silent);
  const slow = extensions.addMarketplace(address).catch((error: unknown) => error);
  await once(silent, "connection");
  await extensions.addMarketplace(files({ "SKILL.md": skill("plums") }));
  await installAll();
  extensions.cancelMarketplace(address);
  expect(await slow).toMatchObject({ name: "AbortError" });
  expect(skillNames()).toEqual(["plums"]);
});

test("a plugin from elsewhere is fetched to be read, at the very commit that its marketplace names", async () => {
  const repository = join(
    files({ "elsewhere/tools/skills/old/SKILL.md": skill("old") }),
    "elsewhere",
  );
  const author = ["-c", "user.name=Ada", "-c", "user.email=ada@example.com"];
  const git = (...args: string[]) => execFileSync("git", ["-C", repository, ...author, ...args]);
  const commit = () => {
    git("add", ".");
    git("commit", "--quiet", "--message", "Change");
    return String(git("rev-parse", "HEAD")).trim();
  };
  git("init", "--quiet");
  git("config", "uploadpack.allowAnySHA1InWant", "true");
  const sha = commit();
  files({ "elsewhere/tools/skills/new/SKILL.md": skill("new") });
  commit();
  onTestFinished(() => void vi.unstubAllEnvs());
  vi.stubEnv("GIT_CONFIG_COUNT", "1");
  vi.stubEnv("GIT_CONFIG_KEY_0", `url.file://${repository}.insteadOf`);
  vi.stubEnv("GIT_CONFIG_VALUE_0", "https://example.com/tools.git");
  const source = { source: "git-subdir", url: "https://example.com/tools.git", path: "tools", sha };
  await extensions.addMarketplace(
    files({ "marketplace.json": { plugins: [{ name: "tools", source }] } }),
  );
  const [tools] = plugins();
  expect(tools?.brings).toBeUndefined();
  await extensions.fetchPlugin(tools?.id ?? "");
  expect(plugins()[0]?.brings?.skills.map(({ name }) => name)).toEqual(["old"]);
  await installAll();
  expect(skillNames()).toEqual(["old"]);
});

test("a lost list of installed plugins is made anew from their copies", async () => {
  await extensions.addMarketplace(files({ "SKILL.md": skill("plums") }));
  await installAll();
  rmSync(join(root, "installed-custom-plugins.json"));
  expect(skillNames()).toEqual(["plums"]);
});

test("a bundle keeps what the user has saved, and is switched off with its server", async () => {
  const mine = { name: "firebase", command: "npx", args: ["my-firebase"], env: { KEY: "1" } };
  extensions.addMcp({ ...mine, enabled: false });
  await extensions.installPlugin("firebase-suite", "zundra-curated");
  expect(extensions.allServers().firebase).toEqual({ ...mine, enabled: true });
  const names = () => extensions.effectiveSharedSkills().map(({ path }) => path.split("/").at(-1));
  expect(names()).toContain("firebase-fullstack");
  await extensions.uninstallPlugin("firebase-suite");
  expect(extensions.allServers().firebase).toEqual({ ...mine, enabled: false });
  expect(names()).not.toContain("firebase-fullstack");
  await expect(extensions.uninstallPlugin("firebase-suite")).rejects.toThrow("Choose an installed");
});
