import { existsSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { createServer, type Server } from "node:http";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { type GeminiDouble, startGeminiDouble } from "../doubles/gemini-api.ts";
import { RunningProgram, wantHostWindows } from "../program/running-program.ts";
import { addFiles, install, vitePackage } from "../projects/vite-project.ts";
import { newHome } from "./new-home.ts";
import { Person } from "./person.ts";

/** A white picture of one point. */
const picture = `iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAIAAACQd1PeAAAADElEQVR4nGP4//8/AAX+Av4N70a4AAAAAElFTkSuQmCC`;
const patience = { timeout: 30_000 };
const prompt = "Ask Zundra to build, fix, or explain";

/** Plays a desktop on which one application is open, and writes down what is done there. */
const desktop = `#!/bin/sh
case "$1" in
  windows) echo '{"windows": [{"windowId": 7, "appName": "Notes", "title": "Beds", "focused": true, "bounds": {"x": 0, "y": 0, "width": 800, "height": 600}}]}' ;;
  act) cat > "$0.done"; echo '{"status": "ready", "completedActions": 1, "snapshot": "beans"}' ;;
esac`;

/**
 * The garden has a page. No script of the window can look into the frame of a foreign one, so it tells its server what
 * it shows.
 */
const page = {
  "package.json": vitePackage,
  "index.html":
    '<title>Lantern Night</title><div id="root"></div><script type="module" src="/main.jsx"></script>',
  "main.jsx": `
    import { createRoot } from "react-dom/client";
    import App from "./App.jsx";
    fetch("/seen/loaded");
    createRoot(document.getElementById("root")).render(<App />);`,
  "App.jsx": `
    import { useEffect } from "react";
    export default function App() {
      const lanterns = "one-lantern";
      useEffect(() => void fetch("/seen/" + lanterns), [lanterns]);
      return <h1>{lanterns}</h1>;
    }`,
  "vite.config.js": `
    import react from "@vitejs/plugin-react";
    import { appendFileSync } from "node:fs";
    const seen = (request, response) => {
      appendFileSync("seen.txt", request.url.slice(1) + " ");
      response.end();
    };
    const told = { name: "seen", configureServer: (server) => void server.middlewares.use("/seen", seen) };
    export default { plugins: [react(), told] };`,
  "seen.txt": "",
};

const skill = `---
name: pruning
description: How to prune roses.
---
Cut above the eye.
`;

let home: string;
let garden: string;
let shop: Server;
let gemini: GeminiDouble;
let program: RunningProgram;
let ada: Person;

async function start(): Promise<void> {
  program = await RunningProgram.start(join(home, ".zundra"), [], { HOME: home });
  ada = new Person(program);
  await program.pageIsThere();
}

beforeAll(async () => {
  home = newHome();
  garden = join(home, "Garden");
  addFiles(garden, { "beds.txt": "carrots\nbeans\n", ...page });
  install(garden, "vite", "react", "react-dom", "@vitejs/plugin-react");
  addFiles(join(home, "Pruning"), { "SKILL.md": skill });
  writeFileSync(join(garden, "photo.png"), Buffer.from(picture, "base64"));
  shop = createServer((_request, response) => {
    response.setHeader("content-type", "text/html").end("<title>Seed shop</title><h1>Beans</h1>");
  }).listen(0, "127.0.0.1");
  gemini = await startGeminiDouble();
  process.env.ZUNDRA_TEST_GEMINI_URL = gemini.url;
  process.env.ZUNDRA_TEST_DESKTOP = join(home, "desktop");
  writeFileSync(process.env.ZUNDRA_TEST_DESKTOP, desktop, { mode: 0o755 });
  await wantHostWindows(join(home, ".zundra"));
  await start();
});
afterAll(async () => {
  await program.quit();
  await gemini.close();
  shop.closeAllConnections();
  shop.close();
  rmSync(home, { recursive: true, force: true, maxRetries: 10 });
});

/** A command that leaves the sandbox, which the user must allow. */
const outside = (cmd: string, justification: string) => ({
  name: "exec_command",
  args: { cmd, justification, sandbox_permissions: "require_escalated" },
});

const moreLanterns = `*** Begin Patch
*** Update File: App.jsx
-      const lanterns = "one-lantern";
+      const lanterns = "many-lanterns";
*** End Patch`;

const shopAddress = () => `http://127.0.0.1:${(shop.address() as AddressInfo).port}/`;

/** A command that goes on until a file of that name is there. */
const waitFor = (file: string) => ({
  name: "exec_command",
  args: { cmd: `until [ -e ${file} ]; do sleep 0.1; done`, yield_time_ms: 30_000 },
});

const pageTells = (text: string) =>
  vi.waitFor(() => expect(readFileSync(join(garden, "seen.txt"), "utf8")).toBe(text), patience);

/** What the person has done stays for the test after it, as it does in life. */
test("minutes after the first start an agent has done a piece of work in a folder", async () => {
  await program.signIn("Ada");
  await ada.clicks("Add API key");
  await ada.clicks("API key");
  await ada.types(gemini.key);
  await ada.clicks("Save key");
  await ada.sees("API key verified");
  await ada.presses("Escape");
  await ada.clicks("Prepare local environment");
  await ada.sees("Downloading");
  // While the agent comes there is time for what belongs to the garden.
  await ada.presses("ctrl+comma");
  await ada.clicks("Tools & Skills");
  await ada.clicks("Skills");
  await ada.clicks("Import skill");
  await ada.chooses("Garden");
  await ada.sees("Choose a folder that contains a SKILL.md file.");
  await ada.clicks("Import skill");
  await ada.chooses("Pruning");
  await ada.sees("How to prune roses.");
  await ada.seesNoMore("Choose a folder that contains a SKILL.md file.");
  await ada.presses("Escape");
  await ada.clicks("New project");
  await ada.chooses("Garden");
  await ada.clicks("Open Artifacts");
  await ada.sees("Vite development server");
  expect(existsSync(join(garden, "node_modules/.vite"))).toBe(false);
  await ada.clicks("Start preview");
  await ada.sees("Running");
  await pageTells("loaded one-lantern ");
  await ada.sees("Gemini 4 Hydrogen");

  gemini.script("Plan the spring", [
    { thought: "I read first.", calls: [{ name: "exec_command", args: { cmd: "cat beds.txt" } }] },
    {
      calls: [
        {
          name: "request_user_input",
          args: {
            questions: [
              {
                id: "first",
                header: "Order",
                question: "Which bed comes first?",
                options: [
                  { label: "Carrots", description: "They need water." },
                  { label: "Beans", description: "They are ripe." },
                ],
              },
            ],
          },
        },
      ],
    },
    { calls: [outside("rm beds.txt", "It is old.")] },
    { calls: [outside("echo beans first > plan.txt", "It is new.")] },
    { calls: [{ name: "apply_patch", args: { input: moreLanterns } }] },
    { text: `The **plan** is written. Beans come from the [seed shop](${shopAddress()}).` },
  ]);
  await ada.clicks(prompt);
  await ada.types("Plan the spring for @be");
  await ada.sees("Matches");
  await ada.presses("Return");
  await ada.clicks("Add context");
  await ada.clicks("Files");
  await ada.chooses("photo");
  await ada.clicks("Send");
  await ada.isAsked("Which bed comes first?");
  await ada.clicks("Beans");
  await ada.clicks("Send");
  await ada.isAsked("It is old.");
  await ada.clicks("Deny");
  await ada.isAsked("It is new.");
  await ada.clicks("Allow once");
  await ada.sees("The plan is written.");

  expect(existsSync(join(garden, "beds.txt"))).toBe(true);
  expect(readFileSync(join(garden, "plan.txt"), "utf8")).toBe("beans first\n");
  const [first] = gemini.contentRequests();
  expect(JSON.stringify(first)).toContain(picture);
  expect(JSON.stringify(first)).toContain("How to prune roses.");
  await pageTells("loaded one-lantern many-lanterns ");
  await ada.clicks("Stop preview");
  await ada.sees("Stopped");
});

test("pages of the web and files stand beside the chat, and can be asked about", async () => {
  gemini.script("What is sold here?", [{ text: "Beans. They are in [plan.txt](plan.txt)." }]);
  gemini.script("How much are they?", [{ text: "Two coins." }]);
  await ada.clicks("seed shop");
  await ada.sees("Seed shop");
  await ada.clicks("Ask Zundra about this page");
  await ada.types("What is sold here?");
  await ada.presses("Return");
  await ada.sees("Beans. They are in");
  expect(JSON.stringify(gemini.contentRequests().at(-1))).toContain(
    `[Seed shop](${shopAddress()})`,
  );
  await ada.clicks("plan.txt");
  await ada.sees("beans first");

  await ada.clicks("Edit message");
  await ada.presses("ctrl+a");
  await ada.types("How much are they?");
  await ada.presses("Return");
  await ada.sees("Two coins.");
  await ada.seesNoMore("What is sold here?");
  await ada.clicks("Close Artifacts");
});

test("a site that the agent makes with commands runs beside the chat", async () => {
  const page = '<link rel="stylesheet" href="a.css"><p>Fresh beans</p>';
  const cmd = `mkdir stall && echo 'p { color: red }' > stall/a.css && echo '${page}' > stall/index.html`;
  gemini.script("Open a stall", [
    { calls: [{ name: "exec_command", args: { cmd } }] },
    { text: "Here is [your stall](stall)." },
  ]);
  await ada.clicks(prompt);
  await ada.types("Open a stall");
  await ada.presses("Return");
  await ada.clicks("your stall");
  await ada.sees("Running");
  expect(await ada.reads()).toMatch(/127\.0\.0\.1:\d+/);
  await ada.clicks("Close Artifacts");
});

test("an answer that was tried again is had back while the next one is on its way", async () => {
  gemini.script("Which bed is the sunniest?", [
    (attempt) =>
      attempt === 1 ? { text: "The first one." } : { text: "The second one", ending: "hangs" },
  ]);
  await ada.clicks(prompt);
  await ada.types("Which bed is the sunniest?");
  await ada.presses("Return");
  await ada.sees("The first one.");
  await ada.clicks("Retry response");
  await ada.sees("The second one");
  await ada.sees("Earlier answer removed");
  await ada.clicks("Undo");
  await ada.sees("The first one.");
  await ada.seesNoMore("The second one");
  await ada.sees("Messages and files are back");
  await ada.clicks("Redo");
  await ada.sees("The second one");
  await ada.seesNoMore("The first one.");
  await ada.clicks("Undo");
  await ada.sees("The first one.");
  expect(await ada.reads()).not.toContain("The second one");
});

test("a person steers the agent, lets a message wait, stops it, and takes the work back", async () => {
  const patch = "*** Begin Patch\n*** Add File: weeds.txt\n+dandelion\n*** End Patch";
  gemini.script("Look for weeds", [
    { text: "I write them down.", calls: [{ name: "apply_patch", args: { input: patch } }] },
    { text: "I wait for rain.", calls: [waitFor("rain")] },
    // To the model the next message is one with the results that the stopped turn has left.
    (attempt) =>
      attempt === 1 ? { text: "I look further", ending: "hangs" } : { text: "I rest." },
  ]);
  await ada.clicks(prompt);
  await ada.types("Look for weeds");
  await ada.presses("Return");
  await ada.sees("I wait for rain.");
  await ada.types("Only among the beans");
  await ada.presses("Return");
  await ada.clicks("Add to this turn 1");
  await ada.seesNoMore("After this reply");
  writeFileSync(join(garden, "rain"), "");
  await ada.sees("I look further");
  expect(JSON.stringify(gemini.contentRequests().at(-1))).toContain("Only among the beans");

  await ada.types("Then rest");
  await ada.presses("Return");
  await ada.sees("After this reply");
  await ada.clicks("Stop");
  await ada.sees("Paused after stop");
  await ada.clicks("Resume");
  await ada.sees("I rest.");

  await ada.clicks("Restore checkpoint");
  // She made a file herself while a command ran.
  await ada.sees("1 later message will be removed.");
  await ada.sees("Changed while the agent worked");
  await ada.clicks("Smart restore (keep external edits)");
  await ada.sees("1 later message removed · Restored checkpoint (1 file) · Skipped: rain");
  expect(existsSync(join(garden, "rain"))).toBe(true);
  expect(existsSync(join(garden, "weeds.txt"))).toBe(false);
  await ada.clicks("Undo");
  await ada.sees("Messages and files are back");
  await ada.sees("I rest.");
  expect(existsSync(join(garden, "weeds.txt"))).toBe(true);
  await ada.clicks("Redo");
  await ada.seesNoMore("I rest.");
  expect(existsSync(join(garden, "weeds.txt"))).toBe(false);
  expect(existsSync(join(garden, "plan.txt"))).toBe(true);
});

test("work that was planned begins by itself, and is changed, paused and deleted", async () => {
  const weeding = {
    valid: true,
    kind: "cron",
    cronExpression: "0 9 * * 1-5",
    title: "Weeding",
    prompt: "Weed the beds.",
  };
  gemini.script("every weekday at nine", [{ text: JSON.stringify(weeding) }]);
  gemini.script("Weed the beds.", [{ text: "The beds are clean." }]);
  gemini.script('water the beans\\"', [{ text: '{"prompt":"Water them well."}' }]);
  gemini.script("Water them well.", [{ text: "The beans have water." }]);
  await ada.clicks("Add context");
  await ada.clicks("Schedule");
  await ada.presses("ctrl+a");
  await ada.types("every weekday at nine weed the beds");
  await ada.presses("Return");
  await ada.sees("Weekdays · 09:00");
  await ada.clicks("Actions for Weeding");
  await ada.clicks("Run now");
  await ada.sees("The beds are clean.");

  await ada.clicks("Actions for Weeding");
  await ada.clicks("Edit task");
  await ada.clicks("Time: 09:00");
  await ada.clicks("18:00");
  await ada.clicks("Save");
  await ada.sees("Weekdays · 18:00");
  await ada.clicks("Actions for Weeding");
  await ada.clicks("Pause");
  await ada.sees("Scheduled task paused.");

  await ada.clicks("Instructions");
  await ada.types("in 5s water the beans");
  await ada.presses("Return");
  await ada.sees("The beans have water.");
  for (const task of ["Weeding", "water the beans"]) {
    await ada.clicks(`Actions for ${task}`);
    await ada.clicks("Delete");
    await ada.sees(`Delete “${task}”?`);
    await ada.clicks("Delete");
    await ada.seesNoMore(`Delete “${task}”?`);
  }
  await ada.seesNoMore("Scheduled tasks");
  expect(await program.inPage("zundra.schedules.list()")).toEqual([]);
});

test("two windows work at once, and what runs in a closed one comes to its end", async () => {
  gemini.script("Count the beans", [
    { text: "I count beans.", calls: [waitFor("beans")] },
    { text: "Eleven beans." },
  ]);
  gemini.script("Count the carrots", [
    { text: "I count carrots.", calls: [waitFor("carrots")] },
    { text: "Seven carrots." },
  ]);
  await ada.presses("ctrl+shift+n");
  await vi.waitUntil(() => program.do(({ shell }) => shell.windows.all().length === 2), patience);
  await program.dragWindow({ x: 0, y: 40, width: 950, height: 900 });
  await program.dragWindow({ x: 960, y: 40, width: 950, height: 900 }, 1);
  const beside = new Person(program, 1);
  await beside.clicks("New chat in project");
  await beside.clicks(prompt);
  await beside.types("Count the carrots");
  await beside.presses("Return");
  await ada.clicks(prompt);
  await ada.types("Count the beans");
  await ada.presses("Return");
  await ada.sees("I count beans.");
  await beside.sees("I count carrots.");
  expect(await ada.reads()).not.toContain("I count carrots.");
  expect(await beside.reads()).not.toContain("I count beans.");
  // The list of chats has heard of it.
  await ada.sees("I count carrots");

  await ada.types("Half a thought");
  await beside.clicks(prompt);
  await beside.types("Another thought");
  await beside.presses("ctrl+w");
  await vi.waitUntil(() => program.do(({ shell }) => shell.windows.all().length === 1), patience);
  writeFileSync(join(garden, "carrots"), "");
  await ada.clicksNotice();
  await beside.sees("Seven carrots.");
  writeFileSync(join(garden, "beans"), "");
  await ada.sees("Eleven beans.");
  await ada.sees("Half a thought");
});

test("an agent uses another application after the person's yes for it", async () => {
  const actions = [{ action: "type", text: "eleven beans" }];
  const args = { windowId: 7, actions };
  gemini.script("Note the beans", [
    { calls: [{ name: "zundra_tools__computer_act", args }] },
    { text: "It is noted." },
  ]);
  await ada.clicks(prompt);
  await ada.presses("ctrl+a");
  await ada.types("Note the beans");
  await ada.presses("Return");
  await ada.isAsked("Let the agent use Notes in this chat?");
  expect(existsSync(join(home, "desktop.done"))).toBe(false);
  await ada.clicks("Allow");
  await ada.sees("It is noted.");
  expect(JSON.parse(readFileSync(join(home, "desktop.done"), "utf8"))).toMatchObject({ actions });
});

test("everything is there again after the program was killed", async () => {
  await ada.clicks("Search chats");
  await ada.types("written");
  await ada.sees("The plan is written.");
  await ada.presses("Escape");
  await ada.clicks("Chat actions");
  await ada.clicks("Export chat");
  await ada.clicks("Export");
  await ada.chooses("exported");
  await vi.waitUntil(() => existsSync(join(garden, "exported.md")), { timeout: 20_000 });
  expect(readFileSync(join(garden, "exported.md"), "utf8")).toContain("The **plan** is written.");

  gemini.script("Count the beans", [{ text: "One, two", ending: "hangs" }]);
  await ada.clicks(prompt);
  await ada.presses("ctrl+a");
  await ada.types("Count the beans");
  await ada.presses("Return");
  await ada.sees("One, two");
  await ada.types("Half a thought");
  await new Promise((resolve) => setTimeout(resolve, 1500));
  await program.kill();
  await start();
  await ada.sees("Half a thought");
  await ada.sees("The plan is written.");
  await ada.seesNoMore("Working…");
  expect(await program.quit()).toBe(0);
});
