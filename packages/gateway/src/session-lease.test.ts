import { once } from "node:events";
import {
  chmodSync,
  existsSync,
  linkSync,
  lstatSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { createServer } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { SessionLease } from "./session-lease.ts";
import { createAdapters } from "./surfaces/adapters.ts";

let folder: string;
let journal: string;
let config: string;
let settings: string;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "zundra-lease-"));
  journal = join(folder, "session.json");
  for (const name of ["codex", "claude", "elsewhere"]) mkdirSync(join(folder, name));
  config = join(folder, "codex", "config.toml");
  settings = join(folder, "claude", "settings.json");
  vi.stubEnv("HOME", folder);
  vi.stubEnv("CODEX_HOME", join(folder, "codex"));
  vi.stubEnv("CLAUDE_CONFIG_DIR", join(folder, "claude"));
});
afterEach(() => {
  vi.unstubAllEnvs();
  rmSync(folder, { recursive: true });
});

const gateway = { gatewayUrl: "http://127.0.0.1:1", token: "secret" };

/** Connects the tools and apps, as one run of the program does. */
async function connect() {
  const lease = new SessionLease(journal);
  const adapters = createAdapters({
    lease,
    codexModelCatalog: () => "{}",
  });
  for (const adapter of adapters.values()) await adapter.apply(gateway);
  return { lease, adapters };
}

const ownConfig = `# Mine
model = "gpt-5.5"
developer_instructions = """
[model_providers.zundra]
"""

[features] # mine, too
goals = true
`;
const ownSettings = `{ "model": "opus",\n\n  "env": {"A": "1", "ENABLE_TOOL_SEARCH": "auto"} }`;

test("untouched settings come back byte for byte, and files of ours go", async () => {
  writeFileSync(config, ownConfig, { mode: 0o644 });
  writeFileSync(settings, ownSettings, { mode: 0o640 });
  const { adapters } = await connect();
  expect(readFileSync(config, "utf8")).toContain(ownConfig);
  expect(statSync(settings).mode & 0o777).toBe(0o600);
  expect(readdirSync(join(folder, "codex")).toSorted()).toEqual([
    "config.toml",
    "gemini-3-8-flash.config.toml",
    "gemini-4-argon.config.toml",
    "zundra-models.json",
  ]);
  const states = () =>
    Promise.all([...adapters.values()].map(async (one) => (await one.status()).state));
  expect(await states()).toEqual(["external", "inactive", "external", "external"]);
  await adapters.get("codex-cli")!.restore();
  expect(readFileSync(config, "utf8")).toContain("secret");
  for (const adapter of adapters.values()) await adapter.restore();
  expect(new Set(await states())).toEqual(new Set(["inactive"]));
  expect([readFileSync(config, "utf8"), readFileSync(settings, "utf8")]).toEqual([
    ownConfig,
    ownSettings,
  ]);
  const modes = () => [config, settings].map((path) => statSync(path).mode & 0o777);
  expect(modes()).toEqual([0o644, 0o640]);
  await (await connect()).lease.restore();
  expect(modes()).toEqual([0o644, 0o640]);
  expect(readdirSync(join(folder, "codex"))).toEqual(["config.toml"]);
  expect(existsSync(journal)).toBe(false);
});

test("what owner and app have changed meanwhile stays, also in a file left half-written", async () => {
  writeFileSync(config, ownConfig);
  writeFileSync(settings, ownSettings);
  await connect();
  const added = '\n[projects."/work"]\ntrust_level = "trusted"\n';
  writeFileSync(config, readFileSync(config, "utf8").replace("gpt-5.5", "gpt-6") + added);
  const profile = join(folder, "codex", "gemini-4-argon.config.toml");
  writeFileSync(profile, readFileSync(profile, "utf8") + added);
  writeFileSync(settings, readFileSync(settings, "utf8").replace('"opus"', '"sonnet'));
  await new SessionLease(journal).recoverIfStale();
  expect(readFileSync(config, "utf8")).toBe(ownConfig.replace("gpt-5.5", "gpt-6") + added);
  expect(readFileSync(profile, "utf8")).toBe(added.trimStart());
  const rest = readFileSync(settings, "utf8");
  expect(rest).toContain('"sonnet,');
  expect(rest.replaceAll(/\s/g, "")).toContain('"env":{"A":"1","ENABLE_TOOL_SEARCH":"auto"}');

  writeFileSync(settings, ownSettings);
  const { lease } = await connect();
  await lease.restore();
  expect(readFileSync(profile, "utf8")).toBe(added.trimStart());
});

test("what only looks like ours stays its owner's", async () => {
  const servers =
    '"servers": {"a": {"env": {}, "ENABLE_TOOL_SEARCH": "false"}}, "big": 12345678901234567890';
  writeFileSync(settings, `{${servers}}`);
  const notes = 'notes = """\nmodel = "mine"\n"""\n';
  const [first, second] = ["gemini-3-8-flash", "gemini-4-argon"].map((name) =>
    join(folder, "codex", `${name}.config.toml`),
  ) as [string, string];
  writeFileSync(first, notes);
  const { lease } = await connect();
  writeFileSync(
    settings,
    readFileSync(settings, "utf8").replace('"env": {', '"env": {"MORE": "1", '),
  );
  writeFileSync(first, `${readFileSync(first, "utf8")}more = 1\n`);
  writeFileSync(second, 'model = "mine"\n');
  await lease.restore();
  expect(readFileSync(settings, "utf8")).toBe(`{"env": {"MORE": "1"}, ${servers}}`);
  expect(readFileSync(first, "utf8")).toBe(`${notes}\n[features]\nmore = 1\n`);
  expect(readFileSync(second, "utf8")).toBe('model = "mine"\n');
});

test.each([
  [undefined, undefined],
  ['{"theme":"dark"}', { theme: "light" }],
])("an app that writes its settings anew keeps nothing of ours: %s", async (before, after) => {
  if (before) writeFileSync(settings, before);
  await connect();
  const changed = JSON.parse(readFileSync(settings, "utf8")) as { theme?: string };
  if (changed.theme) changed.theme = "light";
  writeFileSync(settings, JSON.stringify(changed, null, 3));
  await new SessionLease(journal).restore();
  expect(existsSync(settings) ? JSON.parse(readFileSync(settings, "utf8")) : undefined).toEqual(
    after,
  );
});

const edit = (path: string, change: (text: string) => string) =>
  writeFileSync(path, change(readFileSync(path, "utf8")));

test("an editor that writes the same in other ways keeps nothing of ours", async () => {
  writeFileSync(config, ownConfig);
  await connect();
  edit(config, (text) => text.replaceAll(" = ", "=").replaceAll("\n", "\r\n"));
  edit(settings, (text) => text.replaceAll("/", "\\/"));
  await new SessionLease(journal).restore();
  expect(readFileSync(config, "utf8")).toBe(
    ownConfig.replaceAll(" = ", "=").replaceAll("\n", "\r\n"),
  );
  expect(existsSync(settings)).toBe(false);
});

test("linked settings are changed where they lie, and their link stays", async () => {
  const dotfile = join(folder, "elsewhere", "settings.json");
  writeFileSync(dotfile, ownSettings);
  symlinkSync(dotfile, settings);
  symlinkSync("../elsewhere/link.toml", config);
  symlinkSync("later.toml", join(folder, "elsewhere", "link.toml"));
  const { lease } = await connect();
  expect(readFileSync(dotfile, "utf8")).toContain("secret");
  await lease.restore();
  expect(readFileSync(dotfile, "utf8")).toBe(ownSettings);
  expect(readdirSync(join(folder, "elsewhere"))).toEqual(["link.toml", "settings.json"]);
  expect([settings, config].map((path) => lstatSync(path).isSymbolicLink())).toEqual([true, true]);
});

test("a list of providers in one line is no mistake, and is named", async () => {
  writeFileSync(config, 'model_providers = { other = { name = "Other" } }\n');
  await expect(connect()).rejects.toThrow("“model_providers” in one line");
});

test("settings that begin with the mark of some editors are taken, and given back with it", async () => {
  writeFileSync(settings, '\uFEFF{"theme": "dark"}\n');
  const { lease } = await connect();
  await lease.restore();
  expect(readFileSync(settings, "utf8")).toBe('\uFEFF{"theme": "dark"}\n');
});

test.each([
  ["damaged", "{ nothing", 0o644, "Look for a mistake"],
  ["write-protected", "{}", 0o444, "write-protected"],
])(
  "%s settings are left as they are, and the user hears why",
  async (_name, text, mode, reason) => {
    writeFileSync(settings, text);
    chmodSync(settings, mode);
    await expect(connect()).rejects.toThrow(reason);
    expect([readFileSync(settings, "utf8"), existsSync(journal)]).toEqual([text, false]);
  },
);

test("the Claude app's library loses nothing of what was added to it meanwhile", async () => {
  const library = join(folder, "Library/Application Support/Claude-3p/configLibrary");
  const index = join(library, "_meta.json");
  const read = () => JSON.parse(readFileSync(index, "utf8")) as Library;
  interface Library {
    appliedId?: string;
    entries: { id: string; name: string }[];
  }
  const own = { id: "1", name: "Mine" };
  mkdirSync(library, { recursive: true });
  writeFileSync(index, JSON.stringify({ entries: [own] }));
  const { adapters } = await connect();
  const { appliedId, entries } = read();
  const entry = JSON.parse(readFileSync(join(library, `${appliedId}.json`), "utf8")) as object;
  expect(entry).toMatchObject({ inferenceGatewayBaseUrl: gateway.gatewayUrl });
  const later = { id: "2", name: "Later" };
  writeFileSync(index, JSON.stringify({ appliedId: "2", entries: [...entries, later] }));
  expect((await adapters.get("claude-app")!.status()).state).toBe("external");
  await new SessionLease(journal).restore();
  expect(read()).toEqual({ appliedId: "2", entries: [own, later] });
  expect(readdirSync(library)).toEqual(["_meta.json"]);
});

test("apps find their server only while it is ours, also after a kill", async () => {
  const name = "CODEX_APP_SERVER_USE_LOCAL_DAEMON";
  const variables = new Map<string, string | null>([[name, "0"]]);
  const environment = {
    get: (key: string) => variables.get(key) ?? null,
    set: (key: string, value: string | null) => void variables.set(key, value),
  };
  const socket = join(folder, "daemon.sock");
  const server = createServer().listen(socket);
  await once(server, "listening");
  const open = () => new SessionLease(journal, process.pid, environment);
  await open().enableEnvironment();
  await open().ownSocket(socket);
  expect(variables.get(name)).toBe("1");
  await open().recoverIfStale();
  expect([variables.get(name), existsSync(socket), existsSync(journal)]).toEqual([
    "0",
    false,
    false,
  ]);
  server.close();

  await open().enableEnvironment();
  variables.set(name, "2");
  await open().restoreEnvironment();
  expect([variables.get(name), existsSync(journal)]).toEqual(["2", false]);
});

test("what was never given back leaves with the next connection", async () => {
  const own = '{"model": "opus"}';
  writeFileSync(config, ownConfig);
  writeFileSync(settings, own);
  const { adapters } = await connect();
  rmSync(journal);
  for (const id of ["claude-code-cli", "codex-cli"]) {
    const adapter = adapters.get(id)!;
    expect((await adapter.status("http://127.0.0.1:2")).state).toBe("external");
    expect((await adapter.status(gateway.gatewayUrl)).state).toBe("inactive");
    await adapter.apply({ ...gateway, token: "another" });
    await adapter.restore();
  }
  expect([readFileSync(config, "utf8"), readFileSync(settings, "utf8")]).toEqual([ownConfig, own]);
  await adapters.get("codex-app")!.apply(gateway);
  await adapters.get("codex-app")!.restore();
  expect(readdirSync(join(folder, "codex"))).toEqual(["config.toml"]);
});

test("a file with several names is left as it is", async () => {
  writeFileSync(settings, ownSettings);
  linkSync(settings, join(folder, "elsewhere", "settings.json"));
  await expect(connect()).rejects.toThrow("hard link");
  expect(readFileSync(settings, "utf8")).toBe(ownSettings);
});

test("a guardian leaves alone what a newer run has connected", async () => {
  await connect();
  await new SessionLease(journal, 1).restoreOwn();
  expect(readFileSync(settings, "utf8")).toContain("secret");
  await new SessionLease(journal, process.pid).restoreOwn();
  expect(existsSync(settings)).toBe(false);
});

test("a failed restoration goes on with the others, and can be tried again", async () => {
  writeFileSync(settings, ownSettings);
  const { lease } = await connect();
  const changed = readFileSync(settings);
  rmSync(settings);
  mkdirSync(settings);
  await expect(lease.restore()).rejects.toThrow("could not be given");
  expect(existsSync(config)).toBe(false);
  rmSync(settings, { recursive: true });
  writeFileSync(settings, changed);
  await lease.restore();
  expect(readFileSync(settings, "utf8")).toBe(ownSettings);
});

test("a record that can't be read is reported once, and kept", async () => {
  writeFileSync(journal, "{", { mode: 0o600 });
  const lease = new SessionLease(journal);
  await expect(lease.recoverIfStale()).rejects.toThrow("It was kept as");
  await lease.restore();
  const kept = readdirSync(folder).find((name) => name.includes("preserved"))!;
  expect(readFileSync(join(folder, kept), "utf8")).toBe("{");
});
