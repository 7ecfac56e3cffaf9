import type { Customization, ExtensionsSnapshot } from "@zundra/protocol/records/extensions";
import type { Browser } from "playwright-core";
import { afterAll, afterEach, beforeAll, expect, test } from "vitest";
import { accessibilityProblems } from "../accessibility-problems.ts";
import type { MainProcess } from "../doubles/main-process.ts";
import type { ProgramDouble } from "../doubles/program-double.ts";
import type { PageOptions } from "../doubles/workspace-page.ts";
import { addChats, chatNamed, openWindow } from "../frame/window.ts";
import { launchBrowser } from "../headless-browser.ts";

let browser: Browser;
beforeAll(async () => {
  browser = await launchBrowser();
});
afterAll(() => browser.close());
afterEach(() => Promise.all(browser.contexts().map((context) => context.close())));

const contents = { skills: [], servers: [], hooks: 0, commands: 0, agents: 0 };
const list: ExtensionsSnapshot = {
  mcp: { data: [{ name: "frost", url: "https://frost.example/mcp", authStatus: "notLoggedIn" }] },
  managedMcp: [
    {
      name: "soil",
      enabled: true,
      command: "node",
      envKeys: ["KEY"],
      headerKeys: [],
      oauthConnected: false,
    },
    {
      name: "recipes",
      enabled: false,
      command: "npx",
      envKeys: ["KEY"],
      headerKeys: [],
      oauthConnected: false,
    },
  ],
  officialMcp: [],
  plugins: {
    marketplaces: [
      {
        name: "allotment",
        path: "/allotment",
        plugins: [
          {
            id: "beds",
            name: "beds",
            marketplacePath: "/allotment",
            installed: false,
            brings: {
              ...contents,
              skills: [{ name: "weeding", description: "Tells weeds from seedlings." }],
              servers: [
                { name: "beds", command: "node", args: ["a b", "rm\u202Etxt"], env: { MODE: "1" } },
              ],
              hooks: 1,
            },
          },
        ],
      },
    ],
  },
  curatedPlugins: [],
  sharedSkills: [],
  runtimeSkills: [],
  curatedSkills: [],
  pluginSkills: [],
  importedSkills: [{ id: "a", name: "letters", description: "", path: "/a", enabled: true }],
  systemSkills: [],
  googleWorkspaceOffered: false,
  googleWorkspaceConnected: false,
  errors: [],
};

async function openTools(answers: Parameters<MainProcess["answer"]>[0], options?: PageOptions) {
  const fill = (_program: unknown, main: MainProcess) =>
    main.answer({ "extensions:list": () => list, ...answers });
  const { page, main } = await openWindow(browser, { fill, ...options });
  await page.keyboard.press("Control+,");
  const dialog = page.getByRole("dialog").first();
  await dialog.getByRole("button", { name: "Tools & Skills" }).click();
  return { page, main, dialog };
}

test("the keyboard leads through the pages of tools, which everybody can use", async () => {
  const { page, dialog } = await openTools({});
  await dialog.getByRole("tab", { name: "Capabilities" }).focus();
  for (const [key, name] of [
    ["ArrowLeft", "Plugins"],
    ["Home", "Capabilities"],
    ["ArrowRight", "Skills"],
    ["ArrowRight", "MCP"],
  ] as const) {
    await page.keyboard.press(key);
    await dialog.getByRole("tabpanel", { name }).waitFor();
    expect(await dialog.getByRole("tab", { name }).evaluate((tab) => tab.matches(":focus"))).toBe(
      true,
    );
    expect(await accessibilityProblems(page, { within: ".settings" })).toEqual([]);
  }
  await dialog
    .getByRole("group", { name: "frost" })
    .getByRole("button", { name: "Connect" })
    .waitFor();
});

test("a switch that can't be turned goes back, and says why", async () => {
  const { dialog } = await openTools({
    "extensions:mcp-enabled": () => Promise.reject(new Error("That didn’t work.")),
  });
  await dialog.getByRole("tab", { name: "MCP" }).click();
  const soil = dialog.getByRole("switch", { name: "soil" });
  await soil.click();
  await dialog.getByRole("alert").getByText("That didn’t work.").waitFor();
  expect(await soil.isChecked()).toBe(true);
});

test("a plugin shows all that it brings, to the last letter, before it is installed", async () => {
  const { page, main, dialog } = await openTools({ "extensions:install-plugin": () => undefined });
  await dialog.getByRole("tab", { name: "Plugins" }).click();
  await dialog
    .getByRole("group", { name: "beds" })
    .getByRole("button", { name: "Install" })
    .click();
  const question = page.getByRole("dialog", { name: "Install beds?" });
  expect(await question.locator("code > span").allTextContents()).toEqual([
    "MODE=1",
    "node",
    "“a b”",
    "rm\\u202etxt",
  ]);
  await question.getByText("Stays out: Hooks (1)").waitFor();
  expect(main.howOften("extensions:install-plugin")).toBe(0);
  await page.keyboard.press("Tab");
  await page.keyboard.press("Enter");
  await question.waitFor({ state: "detached" });
  expect(main.asked.at(-2)).toMatchObject({ args: ["beds", "/allotment"] });
});

test("rules for Zundra are written line by line, and a wrong one is told", async () => {
  const permissions = { allow: [], ask: [], deny: ["command(rm)"] };
  const fill = (_program: unknown, main: MainProcess) =>
    main.answer({
      "local-settings:read": () => ({ permissions, revision: "1" }),
      "local-settings:save": ({ allow }) => {
        if (allow.length === 0) throw new Error("Use action(target) for each permission rule.");
        return { permissions, revision: "2" };
      },
    });
  const { page, main } = await openWindow(browser, { fill });
  await page.keyboard.press("Control+,");
  await page.getByRole("button", { name: "Agents" }).click();
  await page.getByRole("button", { name: "Edit" }).click();
  const dialog = page.getByRole("dialog", { name: "Advanced tool permissions" });
  await dialog.waitFor();
  await page.keyboard.press("Control+End");
  await page.keyboard.type("\n\n write_file(secrets)");
  await dialog.getByRole("button", { name: "Save" }).click();
  await dialog.getByRole("alert").getByText("Use action(target)").waitFor();
  await dialog.getByLabel("Allow").fill("mcp(*)");
  expect(await accessibilityProblems(page, { within: "dialog, [role=dialog]" })).toEqual([]);
  await dialog.getByRole("button", { name: "Save" }).click();
  await dialog.waitFor({ state: "detached" });
  const rules = { allow: ["mcp(*)"], ask: [], deny: ["command(rm)", "write_file(secrets)"] };
  expect(main.asked.at(-1)).toMatchObject({ args: [rules, "1"] });
});

test("an agent of one’s own is written, leads the open chat, and goes", async () => {
  let own: Customization[] = [];
  const fill = (program: ProgramDouble, main: MainProcess) => {
    addChats(program, { id: "a", title: "Letters", agent: "zundra" });
    main.answer({
      "customizations:list": () => own,
      "customizations:save"(entry) {
        if (!entry.content.includes("Writes")) throw new Error("Set a non-empty description.");
        own = [{ ...entry, revision: "1", mainAgent: true }];
        return own[0]!;
      },
      "customizations:remove": () => void (own = []),
    });
  };
  const { page, main } = await openWindow(browser, { fill });
  await chatNamed(page, "Letters").click();
  await page.keyboard.press("Control+,");
  await page.getByRole("button", { name: "Agents" }).click();
  await page.getByText("No customizations yet.").waitFor();
  await page.getByRole("button", { name: "New", exact: true }).click();
  const dialog = page.getByRole("dialog", { name: "Customizations" });
  await page.keyboard.type("writer");
  await dialog.getByRole("button", { name: "Save" }).click();
  await dialog.getByRole("alert").getByText("Set a non-empty description.").waitFor();
  expect(await accessibilityProblems(page, { within: "dialog, [role=dialog]" })).toEqual([]);
  await dialog
    .getByRole("textbox", { name: "Agents" })
    .fill("---\nname: writer\ndescription: Writes.\n---\n");
  await dialog.getByRole("button", { name: "Save" }).click();

  const row = page.getByRole("group", { name: "Agents: writer" });
  await row.getByText("Writes.").waitFor();
  await row.getByRole("button", { name: "Use in this chat" }).click();
  await row.getByText("Selected").waitFor();
  expect(main.asked.at(-1)).toMatchObject({ args: ["a", { customAgent: "writer" }] });
  expect(await accessibilityProblems(page, { within: ".settings" })).toEqual([]);
  await row.getByRole("button", { name: "Delete" }).click();
  await page
    .getByRole("dialog", { name: "writer" })
    .getByRole("button", { name: "Delete" })
    .click();
  await row.waitFor({ state: "detached" });
  const changes = main.asked.filter(({ channel }) => channel === "chats:update");
  expect(changes.at(-1)).toMatchObject({ args: ["a", { customAgent: "" }] });
});

test("Google Workspace is connected from the account's page, where the build can", async () => {
  let isConnected = false;
  const google = () => ({
    ...list,
    googleWorkspaceOffered: true,
    googleWorkspaceConnected: isConnected,
  });
  const { page, dialog } = await openTools({
    "extensions:list": google,
    "extensions:mcp-login": () => {
      isConnected = true;
      return true;
    },
  });
  await dialog.getByRole("button", { name: "Account", exact: true }).click();
  const row = dialog.getByRole("group", { name: "Google Workspace" });
  await row.getByRole("button", { name: "Connect" }).click();
  await row.getByText("Connected", { exact: true }).waitFor();
  await row.getByRole("button", { name: "Reconnect" }).waitFor();
  expect(await accessibilityProblems(page, { within: ".settings" })).toEqual([]);
});

test("a new server takes no other's place, and a changed one stays switched off", async () => {
  const { page, main, dialog } = await openTools({ "extensions:add-mcp": () => undefined });
  await dialog.getByRole("tab", { name: "MCP" }).click();
  await dialog.getByRole("button", { name: "Add server" }).click();
  const added = page.getByRole("dialog", { name: "Add MCP server" });
  await page.keyboard.type("soil");
  await added.getByLabel("Command or URL").fill("https://dew.example/mcp");
  await page.keyboard.press("Enter");
  await added.getByRole("alert").getByText("“soil” already exists.").waitFor();
  await added.getByLabel("Name").fill("dew");
  await added.getByLabel("HTTP headers or token").fill("Bearer key");
  await added.getByRole("button", { name: "Add server" }).click();
  await added.waitFor({ state: "detached" });

  await dialog
    .getByRole("group", { name: "recipes" })
    .getByRole("button", { name: "Edit" })
    .click();
  const changed = page.getByRole("dialog", { name: "Edit MCP server" });
  await changed.getByLabel("Arguments").fill("-y\ncook");
  await changed.getByRole("button", { name: "Save changes" }).click();
  await changed.waitFor({ state: "detached" });
  const sent = main.asked.filter(({ channel }) => channel === "extensions:add-mcp");
  expect(sent.map(({ args }) => args[0])).toMatchObject([
    { name: "dew", url: "https://dew.example/mcp", headers: { Authorization: "Bearer key" } },
    { name: "recipes", command: "npx", args: ["-y", "cook"], enabled: false, preserveEnv: true },
  ]);
});

test("in a browser without the program nothing is offered that runs on this computer", async () => {
  const local = { id: "memory", icon: "bulb", titleKey: "mcp.connector.memory", descKey: "" };
  const officialMcp = [{ ...local, target: { command: "npx" } }];
  const { page, dialog } = await openTools(
    { "extensions:list": () => ({ ...list, officialMcp }) },
    {
      missing: ["surfaces", "usage"],
      prepare: (page) =>
        page.addInitScript(
          `document.addEventListener("readystatechange", () => {
            document.documentElement.dataset.client = "web";
          }, { once: true })`,
        ),
    },
  );
  await dialog.getByRole("tab", { name: "MCP" }).click();
  await dialog.getByText("Available in the desktop app").waitFor();
  expect(await dialog.getByRole("switch", { name: "Memory" }).isDisabled()).toBe(true);
  await dialog.getByRole("button", { name: "Add server" }).click();
  const server = page.getByRole("dialog", { name: "Add MCP server" });
  await server.getByLabel("Name").fill("dew");
  await server.getByLabel("Server HTTPS URL").fill("npx");
  await page.keyboard.press("Enter");
  await server.getByRole("alert").getByText("Remote MCP servers must use HTTPS.").waitFor();
  await page.keyboard.press("Escape");
  await dialog.getByRole("tab", { name: "Plugins" }).click();
  await dialog.getByRole("button", { name: "Add marketplace" }).click();
  const marketplace = page.getByRole("dialog", { name: "Add marketplace" });
  await marketplace.getByText("Enter an HTTPS repository URL to add").waitFor();
  expect(await marketplace.getByRole("button", { name: "Choose folder" }).count()).toBe(0);
  await page.keyboard.press("Escape");
  await dialog.getByRole("button", { name: "Usage" }).click();
  await dialog.getByText("Your activity, all in one place").waitFor();
});
